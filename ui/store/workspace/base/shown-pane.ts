import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

/** The pane that somebody opened or turned to last; a fresh address each time. */
export const shownPane = shallowRef<PaneAddress | null>(null)
