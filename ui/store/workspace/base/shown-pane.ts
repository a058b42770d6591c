import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

/** The pane that was opened or focused last. Each time a new object, so that watchers run. */
export const shownPane = shallowRef<PaneAddress | null>(null)
