import type { DropdownMenuItem } from '@nuxt/ui'
import { shallowRef } from 'vue'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { buildSnoozePresets, NEXT_REPLY, type SnoozeOptions } from '@/model/inbox/snooze-presets.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useInboxWayBack } from './useInboxWayBack.ts'

/** The open date picker for a snooze, with the element that it belongs to. */
export const snoozeDateRequest = shallowRef<{
  anchor: HTMLElement
  pick: (untilMs: number) => void
} | null>(null)

export function useSnoozeMenuItems(): (
  getItems: () => readonly InboxItem[],
  getAnchor: () => HTMLElement | null,
) => DropdownMenuItem[][] {
  const inbox = useInbox()
  const noteStep = useInboxWayBack()
  return (getItems, getAnchor) => {
    const items = getItems()
    const [first] = items
    if (!first) return []
    const keys = new Set(items.map(({ key }) => key))
    function snooze(options: SnoozeOptions): void {
      // If only one row is snoozed, the others stay checked.
      const takesAll = [...inbox.inboxCheckedKeys.value].every(key => keys.has(key))
      inbox.snoozeInbox(items, options)
      noteStep({
        keys: [...keys],
        isAway: key => key in inbox.triage.value.snoozed,
        bringBack: () => inbox.unsnoozeInbox([...keys]),
      })
      if (takesAll) inbox.clearInboxChecked()
    }
    const canWait = items.every(({ kind }) => kind.startsWith('ai'))
    const toItem = ({ label, options, timeLabel }: (typeof presets)[number]) => ({
      label,
      timeLabel,
      onSelect: () => snooze(options),
    })
    const presets = buildSnoozePresets(first, Date.now())
    const timed = presets.filter(({ label }) => label !== NEXT_REPLY.label)
    return [
      timed.map(toItem),
      ...(canWait ? [[{ type: 'label' as const, label: 'Until it changes' }, toItem(NEXT_REPLY)]] : []),
      [
        {
          label: 'Pick a date…',
          onSelect() {
            const anchor = getAnchor()
            if (anchor) snoozeDateRequest.value = { anchor, pick: untilMs => snooze({ untilMs }) }
          },
        },
      ],
    ]
  }
}
