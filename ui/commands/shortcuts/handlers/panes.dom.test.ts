import { expect, it } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ShortcutTarget } from '../shortcut-target.ts'
import { createExecutionShortcutHandlers, createPaneLayoutShortcutHandlers } from './panes.ts'

const target = { getVisiblePane: () => null } as unknown as ShortcutTarget

it.each([
  { over: 'nothing', inbox: false, glances: [], leads: true },
  { over: 'the inbox', inbox: true, glances: [], leads: false },
  { over: 'a glance', inbox: false, glances: [{}], leads: false },
])('shortcuts only reach panes in view: with $over in front', ({ glances, inbox, leads }) => {
  const did: string[] = []
  const store = {
    state: { activeTabId: 'tab', glances },
    inboxOpen: { value: inbox },
    activateTab: (id: string) => did.push(`show ${id}`),
    stopAllInActiveTab: () => did.push('stop'),
    focusPaneInDirection: () => true,
    switchStackTab: () => true,
    cycleAiThreadTab: () => true,
  } as unknown as Velmora
  const handlers = createPaneLayoutShortcutHandlers(store, target)
  const commands = ['focusPaneRight', 'switchStackTabLeft', 'nextAiThreadTab'] as const
  expect(commands.filter(command => handlers[command]!())).toEqual(leads ? commands : [])
  // A command for a whole tab first shows the tab, if something covers it.
  createExecutionShortcutHandlers(store, target).stopAllInActiveTab!()
  expect(did).toEqual(leads ? ['stop'] : ['show tab', 'stop'])
})
