/**
 * Removes control characters from a text before it is pasted into a terminal. They would act as keys, and one of them could end
 * the bracketed paste, so that the shell runs the rest at once.
 */
export function cleanPastedText(text: string): string {
  return text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f-\x9f]/g, '')
}
