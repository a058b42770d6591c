import { DEFAULT_DASHBOARD_ICON } from '../state.ts'

export function dashboardIcon(value: string | null | undefined): string {
  return value?.trim() || DEFAULT_DASHBOARD_ICON
}
export function iconDisplayName(name: string): string {
  const words = name.replace(/^lucide:/, '').split('-')
  return words
    .filter(Boolean)
    .map(word => word[0]!.toUpperCase() + word.slice(1))
    .join(' ')
}

let catalog: Promise<string[]> | undefined

/** The names of all Lucide icons. The set is large, so it is loaded on demand. */
export function loadIconCatalog(): Promise<string[]> {
  catalog ??= import('@iconify-json/lucide/icons.json').then(
    ({ default: { icons } }) => Object.keys(icons).map(name => `lucide:${name}`),
    (error: unknown) => {
      catalog = undefined
      throw error
    },
  )
  return catalog
}
