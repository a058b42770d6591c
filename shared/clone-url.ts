import { DEFAULT_FORGE_REF } from './forge-refs.ts'

const withoutQuery = (url: string) => url.trim().replace(/[?#].*$/, '')

/** The address to clone that a text stands for: one in full, a page of the default forge, or an owner with a repository. */
export function resolveCloneUrl(text: string): string | null {
  const wanted = text.trim()
  if (wanted.includes('://') || wanted.startsWith('git@')) return wanted
  const host = DEFAULT_FORGE_REF.instance
  const path = wanted.startsWith(`${host}/`) ? wanted.slice(host.length + 1) : wanted
  return /^[^/\s]+\/[^/\s]+$/.test(path) ? `https://${host}/${path.replace(/\.git$/, '')}.git` : null
}
/** The folder into which a repository is cloned. */
export function cloneFolderName(url: string): string {
  const last = withoutQuery(url)
    .replace(/\/$/, '')
    .replace(/^.*[/:]/, '')
  return last.replace(/\.git$/, '') || url
}
/** What people call a repository: its path on its forge. */
export function cloneDisplayName(url: string): string {
  const rest = withoutQuery(url)
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
  if (URL.canParse(rest)) return new URL(rest).pathname.replace(/^\/+/, '') || cloneFolderName(url)
  return rest.startsWith('git@') ? rest.slice(rest.indexOf(':') + 1) : rest
}
