const withoutQuery = (url: string) => url.trim().replace(/[?#].*$/, '')

/** The folder into which a repository is cloned. */
export function cloneFolderName(url: string): string {
  const last = withoutQuery(url)
    .replace(/[/\\]$/, '')
    .replace(/^.*[/\\:]/, '')
  return last.replace(/\.git$/, '') || url
}
/** What people call a repository: its path on its forge. */
export function cloneDisplayName(url: string): string {
  const rest = withoutQuery(url)
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
  if (URL.canParse(rest)) return new URL(rest).pathname.replace(/^\/+/, '') || cloneFolderName(url)
  return rest.startsWith('git@') ? rest.slice(rest.indexOf(':') + 1) : cloneFolderName(url)
}
