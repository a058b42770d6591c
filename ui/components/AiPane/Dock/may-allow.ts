import { computed } from 'vue'
import { state } from '@/store/app/state.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'

/** A paired device may refuse what an agent asks for, but allow it only with the right to. */
export const mayAllow = computed(() => hasRemoteControlPermission(state.settings, 'allowAiGrantPermissions'))
export const ALLOWED_ELSEWHERE = 'This device may not approve requests. Answer on the computer.'
