/** An id that tells when it was made, with some random letters and digits behind. */
export function timedId(prefix: string, randomLength: number): string {
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + randomLength)
    .padEnd(randomLength, '0');
  return `${prefix}_${Date.now()}_${random}`;
}
