import { AI_PANE_COMMANDS, aiPaneHandles } from '../ai-pane-handles.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What the thread in the active pane can do. */
export const aiHandlers: ShortcutHandlerGroup = (_store, target) =>
  Object.fromEntries(
    AI_PANE_COMMANDS.map(command => [
      command,
      () => target.withActivePane(paneId => aiPaneHandles.get(paneId)?.[command]() ?? false),
    ]),
  )
