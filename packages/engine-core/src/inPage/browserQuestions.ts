// The browser has dialogs of its own, and nobody is there to answer them. A visible browser halts the page until somebody
// does, or takes no click for it any more, and a hidden one shows nothing, so that a working button looks dead. An alert
// in their place is answered, and told, like any other.

type Method = (...args: never[]) => unknown;

const showAlert = window.alert;
const told = new Set<string>();

/** Some pages ask again and again by themselves. Settles when people could have answered: not before they see the page. */
async function refuse(question: string): Promise<void> {
  const isNews = !told.has(question) || window.event instanceof UIEvent;
  told.add(question);
  if (document.readyState === 'loading')
    await new Promise(resolve => addEventListener('DOMContentLoaded', resolve, { once: true }));
  await new Promise(resolve => setTimeout(resolve));
  if (isNews)
    showAlert(
      `The browser's question ${question}. This test browser always refuses, which is no fault of the page`,
    );
}

/** An interface is missing where the page is not secure. */
function replace(owner: string, names: readonly string[], change: (original: Method) => Method): void {
  const { prototype } = (Reflect.get(window, owner) ?? {}) as { prototype?: Record<string, Method> };
  for (const name of names) {
    const original = prototype?.[name];
    if (original) prototype[name] = change(original);
  }
}

async function forbid(question: string): Promise<never> {
  await refuse(question);
  throw new DOMException('Permission denied', 'NotAllowedError');
}

/** Those that only add passkeys to a field's suggestions ask nobody. */
const asksForPasskey = (options?: CredentialRequestOptions): boolean =>
  options?.publicKey !== undefined && options.mediation !== 'conditional';

/** Call it before the page's own scripts run. */
export function answerForPeople(): void {
  window.print = () => {
    dispatchEvent(new Event('beforeprint'));
    showAlert("The browser's print dialog");
    dispatchEvent(new Event('afterprint'));
  };
  const forCamera = 'whether the page may use camera or microphone';
  replace('MediaDevices', ['getUserMedia'], () => () => forbid(forCamera));
  replace('MediaDevices', ['getDisplayMedia'], () => () => forbid('whether the page may record the screen'));
  replace('CredentialsContainer', ['get', 'create'], original => {
    return function (this: unknown, options?: CredentialRequestOptions) {
      return asksForPasskey(options) ? forbid('for a passkey') : Reflect.apply(original, this, [options]);
    };
  });
  replace('Geolocation', ['getCurrentPosition', 'watchPosition'], () => {
    return (_: PositionCallback, fail?: PositionErrorCallback | null) => {
      const [code, message] = [{ value: 1 }, { value: 'User denied Geolocation' }];
      void refuse('whether the page may know the location').then(() =>
        fail?.(Object.create(GeolocationPositionError.prototype, { code, message })),
      );
      return 1;
    };
  });
  replace('Clipboard', ['read', 'readText'], original => {
    return async function (this: unknown) {
      try {
        return await Reflect.apply(original, this, []);
      } catch (error) {
        if ((error as Error).name === 'NotAllowedError')
          await refuse('whether the page may read the clipboard');
        throw error;
      }
    };
  });
  if ('Notification' in window)
    Notification.requestPermission = async answer => {
      await refuse('whether the page may show notifications');
      answer?.('denied');
      return 'denied';
    };
  // Not every browser has these, and pages do without them: by an ordinary file input, or a download.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker', 'EyeDropper'])
    Reflect.deleteProperty(window, name);
}
