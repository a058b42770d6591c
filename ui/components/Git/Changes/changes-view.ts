import { reactive } from 'vue'

/** The selected diff, and whether it covers the list of changes. */
export const createChangesView = () => reactive({ selectedKey: null as string | null, isOverlayOpen: false })
export type ChangesView = ReturnType<typeof createChangesView>
