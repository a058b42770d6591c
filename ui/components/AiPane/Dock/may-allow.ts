import { computed } from 'vue'
import { state } from '@/store/app/state.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'

/**
 * Whether this device may allow an agent's request. Every paired device may reject requests, but allowing them needs a
 * permission.
 */
export const mayAllow = computed(() => hasRemoteControlPermission(state.settings, 'allowAiGrantPermissions'))
export const ALLOWED_ELSEWHERE = 'This device may not approve requests. Answer on the computer.'
