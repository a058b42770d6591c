import { shallowRef } from 'vue'

/** The part of the window that shows the panes; full pages lay themselves over it. */
export const workspaceArea = shallowRef<HTMLElement | null>(null)

let covers = 0
function countCover(step: 1 | -1): void {
  covers += step
  if (workspaceArea.value) workspaceArea.value.inert = covers > 0
}
/** Keeps the keyboard out of what a page hides; gives the way to end that. */
export function coverWorkspace(): () => void {
  countCover(1)
  return () => countCover(-1)
}
