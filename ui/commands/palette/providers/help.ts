/*
 * Builds the palette rows that bring back onboarding aids: the checklist, the setup wizard and
 * one-time hints, plus an about row where the platform provides one. Each call reads the store and
 * the platform afresh and returns new rows. Building changes nothing in the store; the effects are
 * in the callbacks, which run on selection.
 */
import { checklistProgress } from '@/model/onboarding/getting-started.ts'
import { getActivePlatformAdapter, isRemoteControlClient, useToastQueue } from '@/platform/backend-bridge.ts'
import { useOnboardingWizard } from '@/store/onboarding/onboarding-wizard.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'

const KEYWORDS = 'help onboarding tutorial basics welcome tour getting started setup hints'

export function buildHelpItems({ store }: PaletteSource): CommandPaletteItem[] {
  const { about } = getActivePlatformAdapter()
  const hints = buildSystemPaletteItem({
    id: 'reset-hints',
    label: 'Reset hints',
    description: 'Show one-time tips again',
    icon: 'lightbulb',
    keywords: KEYWORDS,
    onSelect() {
      store.resetHints()
      useToastQueue().add({ title: 'Hints reset' })
    },
  })
  // The counts become fixed text here: 2 steps done out of 5 reads “2 of 5” until the rows are
  // built again.
  const { done, total } = checklistProgress(store.state.onboarding.checklistDone)
  const checklist = buildSystemPaletteItem({
    id: 'show-getting-started',
    label: 'Show getting started',
    description: `${done} of ${total}`,
    icon: 'list-checks',
    keywords: KEYWORDS,
    onSelect() {
      store.showChecklist()
      store.setSidebarView('gettingStarted')
    },
  })
  const setup = buildSystemPaletteItem({
    id: 'run-setup-again',
    label: 'Run setup again',
    description: 'Projects, agents and look',
    icon: 'settings-2',
    keywords: KEYWORDS,
    onlyFor: 'setup',
    onSelect: () => useOnboardingWizard().startSetup(),
  })
  const items = isRemoteControlClient() ? [checklist, hints] : [checklist, setup, hints]
  // `about.open` is read below without a further check, so this return has to come first.
  if (!about) return items
  return [
    ...items,
    buildSystemPaletteItem({
      id: 'about-orvo',
      label: 'About Orvo',
      description: 'Version and diagnostics',
      icon: 'info',
      keywords: KEYWORDS,
      onSelect: about.open,
    }),
  ]
}
