// In a calendar an event may take up three days, and the one beside it begins where another ends. Read one after the other,
// such cells say nothing of their days.

/** Cells that stand elsewhere than their place in the row tells, with their columns counted from 1. */
export function* spannedCells(): Generator<{ cell: Element; column: string }> {
  for (const table of document.querySelectorAll('table')) {
    if (!table.querySelector('[colspan], [rowspan]')) continue;
    /** For how many more rows a cell from above takes up each column. */
    let taken: number[] = [];
    for (const row of table.rows) {
      const next = taken.map(rows => Math.max(0, rows - 1));
      let column = 0;
      // Calendars hide what does not fit into a day, and show "2 more" in its place.
      const cells = [...row.cells].filter(cell => cell.getClientRects().length > 0);
      for (const [index, cell] of cells.entries()) {
        while (taken[column]) column += 1;
        const end = column + cell.colSpan;
        const isElsewhere = cell.colSpan > 1 || column !== index;
        if (isElsewhere && cells.length > 1 && cell.textContent.trim() !== '') {
          yield { cell, column: cell.colSpan > 1 ? `${column + 1}-${end}` : `${column + 1}` };
        }
        while (column < end) {
          next[column] = Math.max(next[column] ?? 0, cell.rowSpan - 1);
          column += 1;
        }
      }
      taken = next;
    }
  }
}
