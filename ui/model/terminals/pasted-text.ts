/**
 * Text as it may be pasted into a terminal. Control characters would be keys there, and one of them could end the marks
 * around the paste, so that the shell runs what follows at once.
 */
export function cleanPastedText(text: string): string {
  // eslint-disable-next-line no-control-regex
  return text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f-\x9f]/g, '')
}
