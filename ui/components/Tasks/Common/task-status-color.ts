import type { StatusColors } from '@shared/settings/app-settings.ts'
import type { StyleValue } from 'vue'
import { SCRIPT_STATUSES, type ScriptStatus, statusTextStyle } from '@/model/settings/status-colors.ts'

const OWN: Record<string, string> = {
  backlog: 'text-dimmed',
  planned: 'text-info',
  inProgress: 'text-in-progress',
}

export function taskStatusColor(
  status: string,
  colors: StatusColors,
  scheme: 'light' | 'dark',
): { look?: string; style?: StyleValue } {
  const known = SCRIPT_STATUSES.find(one => one === status) as ScriptStatus | undefined
  return known ? { style: statusTextStyle(colors, known, scheme) } : { look: OWN[status] }
}
