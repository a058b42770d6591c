import type { Velmora } from '../useVelmora.ts'
import { createNewPaneCommands } from '../workspace/panes/new-pane-commands.ts'
import type { OpenPane } from '../workspace/panes/open-pane-request.ts'
import { createPaneOpeners } from '../workspace/panes/pane-openers.ts'

/** A store for agents' tools and automations. Its panes open in the background, without taking the focus. */
export function createBackgroundStore(store: Velmora): Velmora {
  const openPane: OpenPane = request => store.openPane({ ...request, focus: request.focus ?? false })
  return {
    ...store,
    ...createPaneOpeners(openPane, store.state, store),
    ...createNewPaneCommands(store, openPane, store),
  }
}
