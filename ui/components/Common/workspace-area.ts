import { shallowRef } from 'vue'

/** The part of the window that shows the panes; full pages lay themselves over it. */
export const workspaceArea = shallowRef<HTMLElement | null>(null)
