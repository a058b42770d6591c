import { createKeyedRegistry } from './registries.ts'

/** Environment pickers by pane; `open` returns false if there is nothing to choose. */
export const usePaneEnvPickerHandles = createKeyedRegistry<{ open: () => boolean }>()
