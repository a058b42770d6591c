import { ref } from 'vue'

/**
 * How much of the explorer lies beneath what floats in its lower corner, in pixels. As a variable of the whole page it would
 * have every element's style made anew.
 */
export const explorerCovered = ref(0)
