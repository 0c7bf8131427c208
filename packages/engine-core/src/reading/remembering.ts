/** Reads each text once, and forgets what was not asked for in a long time, once it holds so many characters. */
export function remembering<Reading extends {}>(
  mostChars: number,
  read: (text: string) => Reading,
): (text: string) => Reading {
  /** In the order of their last use, as soon as some may have to go. */
  const readings = new Map<string, Reading>();
  let chars = 0;
  return text => {
    // To look for a long text takes a while, so it is not done twice.
    const known = readings.get(text);
    const isKnown = known !== undefined;
    const reading = isKnown ? known : read(text);
    if (isKnown && chars <= mostChars / 2) return reading;
    if (isKnown) readings.delete(text);
    else chars += text.length;
    readings.set(text, reading);
    while (chars > mostChars) {
      const [oldest = ''] = readings.keys();
      readings.delete(oldest);
      chars -= oldest.length;
    }
    return reading;
  };
}
