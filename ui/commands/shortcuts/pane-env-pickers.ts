import { createKeyedRegistry } from './registries.ts'

/** The choice of a pane's environment, by pane; `open` answers whether there was anything to choose. */
export const usePaneEnvPickerHandles = createKeyedRegistry<{ open: () => boolean }>()
