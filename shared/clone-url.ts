/** Whether a repository lies on this machine, as git itself takes it. */
export const isLocalRepository = (url: string): boolean => /^\s*(?:~?\/|[a-z]:[\\/]|\\\\)/i.test(url)
/** A folder may have such signs in its name. */
const withoutQuery = (url: string) => (isLocalRepository(url) ? url : url.replace(/[?#].*$/, '')).trim()

/** The folder into which a repository is cloned. */
export function cloneFolderName(url: string): string {
  const last = withoutQuery(url)
    .replace(/[/\\]$/, '')
    .replace(/^.*[/\\:]/, '')
  return last.replace(/\.git$/, '') || url
}
/** What people call a repository: its path on its forge. */
export function cloneDisplayName(url: string): string {
  if (isLocalRepository(url)) return cloneFolderName(url)
  const rest = withoutQuery(url)
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
  if (URL.canParse(rest)) return new URL(rest).pathname.replace(/^\/+/, '') || cloneFolderName(url)
  return rest.startsWith('git@') ? rest.slice(rest.indexOf(':') + 1) : cloneFolderName(url)
}
