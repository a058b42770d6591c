import { ref } from 'vue'

/**
 * Height of the explorer's lower part that floating elements cover, in pixels. This is no CSS variable: changing one for the
 * whole page recalculates the style of each element.
 */
export const explorerCovered = ref(0)
