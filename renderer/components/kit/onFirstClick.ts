/**
 * For a button that stores or pays for something at once, or has taken the place of the one that was pressed: many people
 * double-click on everything, and the second half then does nothing.
 */
export const onFirstClick =
  (work: () => void) =>
  ({ detail }: { detail: number }): void => {
    if (detail < 2) work()
  }
