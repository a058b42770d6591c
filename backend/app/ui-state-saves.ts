import type { StoredUiState, UiStateSave } from '@shared/contract/app.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import type { Backend } from '../service.ts'

export type StoredWorkspace = StoredUiState['workspace']
type SavedTab = { id?: unknown } | string

/** Where the layout of a page is kept: what one shows is nothing to the others. */
export const uiKeys = ({ device }: Client) => {
  const end = device === null ? '' : `:${device}`
  return { workspace: `workspace${end}`, explorer: `explorer${end}` }
}

/** Keeps how a page is arranged. There may be hundreds of tabs, so it need send only those that have changed. */
export function createUiStateSaves(backend: Pick<Backend, 'database'>) {
  /** The last save of each layout, with its tabs by their ids. */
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
    // Should it fail, nobody knows any more what the next one builds on.
    last.delete(keys.workspace)
    database.transaction(() => {
      // A phone has no inbox, and says nothing of it.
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
