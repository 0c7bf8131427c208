/** What changes in the document: whether an action had an effect, and what came and went between two pictures. */
export const changeTools = {
  /** Grows with every change of the document. */
  changeCount(): number {
    return changes;
  },
};

let changes = 0;
new MutationObserver(records => {
  changes += records.length;
}).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
