declare module 'punycode.js' {
  /** Leaves alone what is not encoded. */
  export function toUnicode(domain: string): string;
}
