import { goToSpaceShortcutIds } from '@/settings/shortcuts/shortcut-commands.ts'
import { useRecentSpacesCycler } from '../recent-spaces-cycler.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import type { ShortcutHandlerGroup } from './types.ts'

export const createSpacesShortcutHandlers: ShortcutHandlerGroup = store => {
  const cycler = useRecentSpacesCycler()
  const goTo = (projectId: () => string | null | undefined) => () => {
    const id = projectId()
    const isThere = id === store.activeSpace.value && store.state.explorer.sidebarView === 'explorer'
    if (id === undefined || (isThere && !isWorkspaceCovered(store))) return false
    cycler.cancel()
    store.dismissAllGlances()
    store.openSpace(id)
    return true
  }
  const goToAll = goTo(() => null)
  const place = (index: number) => goTo(() => store.spaceProjects.value.at(index)?.id)
  return {
    ...Object.fromEntries(goToSpaceShortcutIds.map((id, index) => [id, place(index)])),
    goToLastSpace: place(-1),
    goToAllSpace: goToAll,
    goToAllSpaceAlt: goToAll,
    cycleRecentSpacesForward: () => cycler.cycle(1),
    cycleRecentSpacesBackward: () => cycler.cycle(-1),
  }
}
