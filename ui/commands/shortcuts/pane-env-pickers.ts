import { createKeyedRegistry } from './registries.ts'

/** By pane, the menu in which its worktree can be chosen. `open` returns false if there is nothing to choose. */
export const usePaneEnvPickerHandles = createKeyedRegistry<{ open: () => boolean }>()
