/** The short name of a local branch; null for what names none. */
export function normalizeLocalBranchName(text: string | null | undefined): string | null {
  const name = text?.trim()
  return !name || /^(refs\/)?remotes\//.test(name) ? null : name.replace(/^refs\/heads\//, '')
}
