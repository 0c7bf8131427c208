// Times at which no agent gets on, because the provider of its model is away. They count for no limit of an agent's work.

let began: number | undefined;
let past = 0;

export function noteStandstill(isOn: boolean): void {
  const now = performance.now();
  if (began !== undefined) past += now - began;
  began = isOn ? now : undefined;
}

/** Milliseconds since the process began. */
export const standstillMs = (): number => past + (began === undefined ? 0 : performance.now() - began);

/** Calls back when so much time has been worked. Gives what calls it off. */
export function afterWorkOf(milliseconds: number, callBack: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = (rest: number) => {
    const before = standstillMs();
    timer = setTimeout(() => {
      const missed = standstillMs() - before;
      if (missed > 0) wait(missed);
      else callBack();
    }, rest);
  };
  wait(milliseconds);
  return () => clearTimeout(timer);
}
