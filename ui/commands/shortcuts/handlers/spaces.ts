import type { ShortcutHandlerGroup, ShortcutHandlers } from './types.ts'

const NUMBERED = 8

/** The command that goes to a space, if there is one for its place on the rail. */
export function getGoToSpaceShortcutId(id: string | null, ids: readonly string[]): string | null {
  if (id === null) return 'goToAllSpace'
  const at = ids.indexOf(id)
  if (at >= 0 && at < NUMBERED) return `goToSpace${at + 1}`
  return at >= 0 && at === ids.length - 1 ? 'goToLastSpace' : null
}

export const spaceHandlers: ShortcutHandlerGroup = store => {
  const goTo = (place: number) => () => {
    const project = store.spaceProjects.value.at(place)
    if (!project) return false
    store.openSpace(project.id)
    return true
  }
  const numbered: ShortcutHandlers = {}
  for (let n = 0; n < NUMBERED; n++) numbered[`goToSpace${n + 1}`] = goTo(n)
  return {
    ...numbered,
    goToLastSpace: goTo(-1),
    goToAllSpace() {
      store.openSpace(null)
      return true
    },
  }
}
