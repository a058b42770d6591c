import { ref } from 'vue'

/**
 * Height of the explorer's part that is covered by floating elements in its lower corner, in pixels. No CSS variable, as changing
 * one for the whole page recalculates the style of each element.
 */
export const explorerCovered = ref(0)
