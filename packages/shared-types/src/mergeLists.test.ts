/*
 * Runs small three-way merges written as words, one letter for each item, and compares the whole
 * result, order included. Capitals mark a reworded item, which is a different key here.
 */
import { expect, test } from 'vitest';
import { mergeLists } from './mergeLists.ts';

// Where both add at the same place, theirs comes first: from 'a b', mine 'a b m' and theirs 'a b
// t' give 'a b t m', because my piece is put in behind what they added.
test.each([
  ['nobody changed anything', 'a b', 'a b', 'a b', 'a b'],
  ['only one changed', 'a b', 'a x', 'a b', 'a x'],
  ['both added at the end', 'a b', 'a b m', 'a b t', 'a b t m'],
  ['both added the first', '', 'm', 't', 't m'],
  ['each changed another place', 'a b c d', 'M b c d', 'a b T', 'M b T'],
  ['one reworded the last, the other added behind it', 'a b', 'a B', 'a b t', 'a B t'],
  ['the other way round', 'a b', 'a b m', 'a B', 'a B m'],
  ['mine had arrived, and they went on from there', 'a', 'a m', 'a m t', 'a m t'],
  ['my new wording had arrived too', 'a b', 'a B', 'a B t', 'a B t'],
  ['both reworded the same', 'a b c', 'a M c', 'a T c', undefined],
  ['one deleted what the other reworded', 'a b c', 'a c', 'a T c', undefined],
  ['one deleted what stands behind the one that the other reworded', 'a b c d', 'a M c d', 'a b d', 'a M d'],
  ['each reworded one of two neighbours', 'a b c d', 'a b M d', 'a T c d', 'a T M d'],
  ['one swapped two, and the other reworded one of them', 'a b c d', 'a c b d', 'a b T d', 'a T b d'],
  ['both made the same change', 'a b c', 'a X c', 'a X c', 'a X c'],
  ['both deleted the same, and one went on elsewhere', 'a b c', 'a c m', 'a c', 'a c m'],
  ['mine had arrived, and they reworded what stands before it', 'a b', 'a b m', 'a B m', 'a B m'],
  ['one moved what the other reworded', 'a b c d', 'b c d a', 'A b c d', 'b c d A'],
  ['one moved what the other took out', 'a b c d', 'b c d a', 'b c d', 'b c d'],
  ['both moved the same, each to another place', 'a b c d', 'b c d a', 'b a c d', 'b a c d'],
  ['both went on from the same new one', 'a', 'a x m', 'a x t', 'a x t m'],
])('%s', (_, base, mine, theirs, merged) => {
  // Splitting an empty text gives one empty word; the filter makes it an empty list.
  const list = (text: string) => text.split(' ').filter(Boolean);
  const versions = { base: list(base), mine: list(mine), theirs: list(theirs) };
  // With `choose` and `isMineMeant` left at their defaults, a conflict comes back as undefined and
  // is compared as such.
  expect(mergeLists(versions, item => item)).toEqual(merged === undefined ? undefined : list(merged));
});
