import { ref } from 'vue'

/** Whether the phone layout shows toasts at the bottom. That is the best place, unless the person is typing there. */
export const areNoticesLow = ref(false)
