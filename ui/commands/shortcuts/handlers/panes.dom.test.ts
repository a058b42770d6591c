import { expect, it } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ShortcutTarget } from '../shortcut-target.ts'
import { createPaneLayoutShortcutHandlers } from './panes.ts'

it.each([
  { over: 'nothing', inbox: false, glances: [], leads: true },
  { over: 'the inbox', inbox: true, glances: [], leads: false },
  { over: 'a glance', inbox: false, glances: [{}], leads: false },
])('leads from pane to pane only in sight: with $over in front', ({ glances, inbox, leads }) => {
  const store = {
    state: { glances },
    inboxOpen: { value: inbox },
    focusPaneInDirection: () => true,
    switchStackTab: () => true,
    cycleAiThreadTab: () => true,
  } as unknown as Velmora
  const handlers = createPaneLayoutShortcutHandlers(store, {
    getVisiblePane: () => null,
  } as unknown as ShortcutTarget)
  const commands = ['focusPaneRight', 'switchStackTabLeft', 'nextAiThreadTab']
  expect(commands.filter(command => handlers[command]!())).toEqual(leads ? commands : [])
})
