import { reactive } from 'vue'

/** The diff that is open beside a list of changes, or over it. */
export const createChangesView = () => reactive({ selectedKey: null as string | null, isOverlayOpen: false })
export type ChangesView = ReturnType<typeof createChangesView>
