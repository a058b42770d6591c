/** Whether git would treat the address as a folder on this computer. */
export const isLocalRepository = (url: string): boolean => /^\s*(?:~?\/|[a-z]:[\\/]|\\\\)/i.test(url)
/** Removes the query and fragment of a URL. The name of a local folder may contain "?" and "#" itself. */
const withoutQuery = (url: string) => (isLocalRepository(url) ? url : url.replace(/[?#].*$/, '')).trim()

export function cloneFolderName(url: string): string {
  const last = withoutQuery(url)
    .replace(/[/\\]$/, '')
    .replace(/^.*[/\\:]/, '')
  return last.replace(/\.git$/, '') || url
}
/** Returns the path of an address as people write it. Addresses have "%20" and "%D1%87" for spaces and letters of other scripts. */
export function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
/** A repository's name for people: its path at the forge. */
export function cloneDisplayName(url: string): string {
  if (isLocalRepository(url)) return cloneFolderName(url)
  const rest = withoutQuery(url)
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
  if (URL.canParse(rest))
    return decodePath(new URL(rest).pathname.replace(/^\/+/, '')) || cloneFolderName(url)
  return rest.startsWith('git@') ? rest.slice(rest.indexOf(':') + 1) : cloneFolderName(url)
}
