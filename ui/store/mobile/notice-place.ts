import { ref } from 'vue'

/** Whether notices stand at the foot of the phone's page, where nobody writes: above, they cover what is tapped next. */
export const areNoticesLow = ref(false)
