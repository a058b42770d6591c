import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'

export const REMOTE_APP_AI_DISABLED =
  'Remote App AI assistant is disabled. Enable "Use App AI assistant" in Settings → Remote control on the desktop.'

type Permissions = Pick<AppSettings, 'remoteControlPermissions'>
export function canUseAppAiAssistant({ remoteControlPermissions }: Permissions): boolean {
  return !isRemoteControlClient() || remoteControlPermissions?.allowAppAiAssistant === true
}
