import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

/**
 * The pane that was opened or focused last. The object is replaced each time, so that watchers run even if the pane is the same.
 */
export const shownPane = shallowRef<PaneAddress | null>(null)
