/**
 * Click handler that ignores the second half of a double click, since many people double-click everything. For buttons
 * that save or pay at once, or that replace the one just clicked.
 */
export const onFirstClick =
  (work: () => void) =>
  ({ detail }: { detail: number }): void => {
    if (detail < 2) work()
  }
