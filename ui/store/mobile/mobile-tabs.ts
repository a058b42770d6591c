/*
 * Builds the phone layout's tab bar as a computed list. Permissions decide which tabs appear, a
 * fixed table gives their labels and icons, and each badge counts what waits for the person.
 */
import { computed, type ComputedRef } from 'vue'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { MOBILE_PRIMARY_TABS, type MobilePrimaryTab } from '@/model/mobile/navigation.ts'
import { canUseAppAiAssistant } from '../assistant/assistant-access.ts'
import { canReadTasks } from '../tasks/task-access.ts'
import { useWaitingTasks } from '../tasks/waiting-tasks.ts'
import { useVelmora } from '../useVelmora.ts'
import { hasRemoteControlPermission } from './remote-permissions.ts'

export interface MobileTab {
  tab: MobilePrimaryTab
  label: string
  icon: string
  badge: number
}
const LOOKS: Readonly<Record<MobilePrimaryTab, { label: string; icon: string }>> = {
  orvo: { label: 'Orvo', icon: 'i-lucide-message-circle' },
  agents: { label: 'Agents', icon: 'i-lucide-bot' },
  tasks: { label: 'Tasks', icon: 'i-lucide-list-checks' },
  more: { label: 'More', icon: 'i-lucide-ellipsis' },
}

/** The tab bar of the phone layout. A paired device only gets the tabs it has permission for. */
export function buildMobileTabs(): ComputedRef<MobileTab[]> {
  const store = useVelmora()
  const { state } = store
  const waiting = computed(() => store.aiThreadSummaryList.value.filter(threadNeedsInput))
  const waitingTasks = useWaitingTasks()
  // Threads for `orvo` count in both badges: with three waiting threads, one of them for `orvo`,
  // that tab shows 1 and `agents` shows 3. For tasks, the counts of the groups are added, so
  // groups of 2 and 3 give 5.
  const badges = {
    orvo: computed(() => waiting.value.filter(({ purpose }) => purpose === 'orvo').length),
    agents: computed(() => waiting.value.length),
    tasks: computed(() => waitingTasks.value.reduce((sum, { count }) => sum + count, 0)),
    more: computed(() => 0),
  }
  const isShown: Record<MobilePrimaryTab, () => boolean> = {
    orvo: () => canUseAppAiAssistant(state.settings),
    agents: () => hasRemoteControlPermission(state.settings, 'allowAiSessions'),
    tasks: () => canReadTasks(state.settings),
    more: () => true,
  }
  // The checks run inside the computed, so a changed permission adds or removes a tab without a
  // new call. The order is that of `MOBILE_PRIMARY_TABS`.
  return computed(() =>
    MOBILE_PRIMARY_TABS.filter(tab => isShown[tab]()).map(tab => ({
      tab,
      ...LOOKS[tab],
      badge: badges[tab].value,
    })),
  )
}
