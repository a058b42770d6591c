/**
 * For the row at a list's end, in which the next one is written: it counts as soon as the keyboard leaves the row.
 * Who only looks something up in another window isn't done with it.
 */
export const whenLeft =
  (take: () => unknown) =>
  ({ currentTarget, relatedTarget }: FocusEvent): void => {
    if (document.hasFocus() && !(currentTarget as Element).contains(relatedTarget as Node | null)) take()
  }
