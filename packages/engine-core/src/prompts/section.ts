/** One headed part of a prompt. It ends with an empty line, so that parts are joined as they are. */
export function section(title: string, ...lines: (string | false)[]): string {
  return [`═══ ${title} ═══`, ...lines.filter(line => line !== false), '', ''].join('\n');
}
