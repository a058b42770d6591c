import { computed } from 'vue'
import { state } from '@/store/app/state.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'

/** Every paired device may reject requests, but needs a permission to allow them. */
export const mayAllow = computed(() => hasRemoteControlPermission(state.settings, 'allowAiGrantPermissions'))
export const ALLOWED_ELSEWHERE = 'This device may not approve requests. Answer on the computer.'
