// What the page itself listens to says what people can do with an element that looks like any other.

type Hearer = (element: Element, type: string, isPassive: boolean) => void;

const hearers: Hearer[] = [];

/** Calls the hearer with every element of the page that begins to listen to something. The outermost stands for the window. */
export function onListening(hearer: Hearer): void {
  hearers.push(hearer);
}

EventTarget.prototype.addEventListener = new Proxy(EventTarget.prototype.addEventListener, {
  apply(add, target: EventTarget, args: Parameters<EventTarget['addEventListener']>) {
    const [type, , options] = args;
    const isPassive = typeof options === 'object' && options?.passive === true;
    const isPage = target === undefined || target === window || target === document;
    const element = isPage ? document.documentElement : target;
    if (element instanceof Element) for (const hear of hearers) hear(element, type, isPassive);
    return Reflect.apply(add, target, args);
  },
});
