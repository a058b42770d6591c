/** Whether git takes it for a branch. */
export const isBranchName = (name: string): boolean =>
  // oxlint-disable-next-line no-control-regex -- git refuses these as well
  !/[\s~^:?*[\\\u0000-\u001f\u007f]|\.\.|@\{|\/\/|^[-/]|(^|\/)\.|(\.lock|\.|\/)$|\.lock\/|^(@|HEAD)?$/.test(
    name,
  )

/** The short name of a local branch; null for what names none. */
export function normalizeLocalBranchName(text: string | null | undefined): string | null {
  const name = text?.trim()
  return !name || /^(refs\/)?remotes\//.test(name) ? null : name.replace(/^refs\/heads\//, '')
}
