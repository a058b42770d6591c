import type { StoredUiState, UiStateSave } from '@shared/contract/app.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import type { Backend } from '../service.ts'

export type StoredWorkspace = StoredUiState['workspace']
type SavedTab = { id?: unknown } | string

/** Returns the keys under which a page's layout is stored. Each paired device has its own. */
export const uiKeys = ({ device }: Client) => {
  const end = device === null ? '' : `:${device}`
  return { workspace: `workspace${end}`, explorer: `explorer${end}` }
}

/** Saves the layout of pages. There may be hundreds of tabs, so a page only sends those that have changed since it last saved. */
export function createUiStateSaves(backend: Pick<Backend, 'database'>) {
  /** For each layout, what was last saved, with its tabs by id. */
  const last = new Map<string, { stamp: string; tabs: Map<unknown, SavedTab> }>()

  return (
    { explorer, since, stamp, workspace }: UiStateSave,
    from: Client = OWN_WINDOW,
  ): { needsAll: true } | null => {
    const { database } = backend
    const keys = uiKeys(from)
    const before = last.get(keys.workspace)
    let tabs = (workspace.tabs ?? []) as SavedTab[]
    if (since !== undefined) {
      const isKnown = (tab: SavedTab) => typeof tab !== 'string' || before?.tabs.has(tab)
      if (since !== before?.stamp || !tabs.every(isKnown)) return { needsAll: true }
      tabs = tabs.map(tab => (typeof tab === 'string' ? before.tabs.get(tab)! : tab))
    }
    const whole = since === undefined ? workspace : { ...workspace, tabs }
    // Forgets the last save before the new one begins. If the new one fails, the page has to send everything the next time.
    last.delete(keys.workspace)
    database.transaction(() => {
      // Phones don't send the inbox, so the stored one stays.
      const stored = whole.inbox ? undefined : database.documents.get<StoredWorkspace>('ui', keys.workspace)
      const inbox = stored?.inbox
      database.documents.put('ui', keys.workspace, inbox ? { ...whole, inbox } : whole)
      if (explorer) database.documents.put('ui', keys.explorer, explorer)
    })
    if (stamp !== undefined)
      last.set(keys.workspace, {
        stamp,
        tabs: new Map(tabs.map(tab => [typeof tab === 'string' ? tab : tab.id, tab])),
      })
    return null
  }
}
