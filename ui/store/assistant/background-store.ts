import type { Velmora } from '../useVelmora.ts'
import { createNewPaneCommands } from '../workspace/panes/new-pane-commands.ts'
import type { OpenPane } from '../workspace/panes/open-pane-request.ts'
import { createPaneOpeners } from '../workspace/panes/pane-openers.ts'

/** Returns a store for agents' tools and automations. It opens panes and the settings without moving the focus. */
export function createBackgroundStore(store: Velmora): Velmora {
  const openPane: OpenPane = request => store.openPane({ ...request, focus: request.focus ?? false })
  return {
    ...store,
    openSettings: tab => store.openSettings(tab, { focus: false }),
    openSettingsAt: (field, options) => store.openSettingsAt(field, { ...options, focus: false }),
    ...createPaneOpeners(openPane, store.state, store),
    ...createNewPaneCommands(store, openPane, store),
  }
}
