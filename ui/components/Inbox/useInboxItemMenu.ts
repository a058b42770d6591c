import type { DropdownMenuItem } from '@nuxt/ui'
import { nextTick } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useInboxDone } from './useInboxDone.ts'
import { useSnoozeMenuItems } from './useSnoozeMenuItems.ts'

export function useInboxItemMenu(): (item: InboxItem, row: HTMLElement) => DropdownMenuItem[][] {
  const store = useVelmora()
  const inbox = useInbox()
  const { doneWith } = useInboxDone()
  const kbdsOf = useShortcutKbds()
  const snoozeItems = useSnoozeMenuItems()

  async function open({ key }: InboxItem, newWorkspace: boolean): Promise<void> {
    inbox.revealInboxKey(key)
    inbox.clearInboxChecked()
    await nextTick()
    if (inbox.selectedInboxKey.value === key) inbox.openInboxItem({ newWorkspace })
  }
  return (item, row) => {
    const { key, source } = item
    const project = store.getProjectById(item.projectId)
    const isSnoozed = inbox.inboxSnoozedItems.value.some(other => other.key === key)
    return [
      [
        {
          label: `Open in ${project?.name ?? 'All'}`,
          icon: 'i-lucide-external-link',
          kbds: kbdsOf('inboxOpenInSpace'),
          onSelect: () => void open(item, false),
        },
        {
          label: 'Open in new tab',
          icon: 'i-lucide-panels-top-left',
          onSelect: () => void open(item, true),
        },
      ],
      [
        {
          label: 'Done',
          icon: 'i-lucide-check',
          kbds: kbdsOf('inboxDone'),
          onSelect: () => doneWith(item),
        },
        isSnoozed
          ? {
              label: 'Unsnooze',
              icon: 'i-lucide-alarm-clock-off',
              kbds: kbdsOf('inboxSnooze'),
              onSelect: () => inbox.unsnoozeInbox([key]),
            }
          : {
              label: 'Snooze',
              icon: 'i-lucide-clock',
              kbds: kbdsOf('inboxSnooze'),
              children: snoozeItems(
                () => [item],
                () => row,
              ),
            },
        ...(project
          ? [
              {
                label: `Rules for ${project.name}…`,
                icon: 'i-lucide-list-filter',
                onSelect: () => void store.openSettingsAt('inbox', { projectId: project.id }),
              },
            ]
          : []),
      ],
      ...(source.kind === 'pullRequest'
        ? [[{ label: 'Copy link', icon: 'i-lucide-link', onSelect: () => void copyText(source.htmlUrl) }]]
        : []),
    ]
  }
}
