import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

/**
 * The pane that somebody opened or turned to last; a fresh address each time. Who only answers there by a button, or stops
 * something, has not yet gone there to work.
 */
export const shownPane = shallowRef<(PaneAddress & { isPress?: boolean }) | null>(null)
