/** Pairs equal texts of two lists so that as many as possible keep their order: places in the one to places in the other. */
export function matchInOrder(
  some: readonly string[],
  others: readonly string[],
): ReadonlyMap<number, number> {
  const common = commonLengths(some, others);
  const pairs = new Map<number, number>();
  let [i, j] = [0, 0];
  while (i < some.length && j < others.length) {
    if (some[i] === others[j]) pairs.set(i++, j++);
    else if (common[i + 1]![j]! >= common[i]![j + 1]!) i++;
    else j++;
  }
  return pairs;
}

/** For each pair of places, how many texts the rests of both lists have in common in the same order. */
function commonLengths(some: readonly string[], others: readonly string[]): Uint16Array[] {
  const lengths = Array.from({ length: some.length + 1 }, () => new Uint16Array(others.length + 1));
  for (let i = some.length - 1; i >= 0; i--) {
    for (let j = others.length - 1; j >= 0; j--) {
      lengths[i]![j] =
        some[i] === others[j]
          ? lengths[i + 1]![j + 1]! + 1
          : Math.max(lengths[i + 1]![j]!, lengths[i]![j + 1]!);
    }
  }
  return lengths;
}
