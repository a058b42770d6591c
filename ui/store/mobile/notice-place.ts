import { ref } from 'vue'

/** Whether toasts appear at the bottom in the phone layout. That is the better place, unless the person types there. */
export const areNoticesLow = ref(false)
