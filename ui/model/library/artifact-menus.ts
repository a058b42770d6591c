/*
 * Builds the menus for an artifact in the library and in its own pane as plain data. Entries carry
 * an action object rather than a callback, so whoever shows the menu has to carry the action out.
 * Both menus share the "Move to" submenu, which takes a function that wraps the chosen place in
 * the caller's own action type. Permissions decide which entries exist; nothing is shown as
 * disabled.
 */
import type { Project } from '@shared/contract/workspace.ts'
import type { MenuEntry, MenuGroups } from '../app/menu-entry.ts'

/** Offers every place except the current one. */
function buildArtifactMoveMenu<Action>(
  projects: readonly Project[],
  current: string | null,
  moveTo: (projectId: string | null) => Action,
): MenuEntry<Action> {
  // "No project" is a place like the others, with null as its id. With projects A and B and the
  // artifact in A, the submenu offers B and "No project"; if `current` is null, it offers A and B.
  const places = [
    ...projects.map(({ id, name }) => ({ id: id as string | null, label: name, icon: 'i-lucide-folder' })),
    { id: null, label: 'No project', icon: 'i-lucide-folder-x' },
  ]
  return {
    label: 'Move to',
    icon: 'i-lucide-folder-input',
    children: [
      places
        .filter(({ id }) => id !== current)
        .map(({ icon, id, label }) => ({ label, icon, action: moveTo(id) })),
    ],
  }
}

export type ArtifactAction =
  | { type: 'open' | 'revealFolder' | 'copyId' | 'delete' }
  | { type: 'move'; projectId: string | null }

/**
 * The second group holds what changes the artifact. It stays in the result as an empty group if
 * `canManage` is false, so the number of groups is constant.
 */
export function buildArtifactMenu({
  canManage,
  canOpenLocalPaths,
  projectId,
  projects,
}: {
  canManage: boolean
  canOpenLocalPaths: boolean
  projectId: string | null
  projects: readonly Project[]
}): MenuGroups<ArtifactAction> {
  return [
    [
      {
        label: 'Open',
        icon: 'i-lucide-square-arrow-out-up-right',
        action: { type: 'open' },
        opensPane: true,
      },
      ...(canOpenLocalPaths
        ? [
            {
              label: 'Reveal folder',
              icon: 'i-lucide-folder-open',
              action: { type: 'revealFolder' } as const,
            },
          ]
        : []),
      { label: 'Copy ID', icon: 'i-lucide-copy', action: { type: 'copyId' } },
    ],
    canManage
      ? [
          buildArtifactMoveMenu<ArtifactAction>(projects, projectId, to => ({ type: 'move', projectId: to })),
          { label: 'Delete', icon: 'i-lucide-trash-2', color: 'error', action: { type: 'delete' } },
        ]
      : [],
  ]
}

/**
 * Kept apart from `ArtifactAction` because the pane offers other entries: it has "Data" and "Show
 * in Library", but neither "Open" nor "Copy ID".
 */
export type ArtifactPaneAction =
  | { type: 'revealFolder' | 'data' | 'showInLibrary' | 'delete' }
  | { type: 'move'; projectId: string | null }

/** The menu of an artifact's pane. If the artifact was deleted, the pane stays open and only offers "Show in Library". */
export function buildArtifactPaneMenu({
  canManage,
  canOpenLocalPaths,
  isThere,
  projectId,
  projects,
}: {
  canManage: boolean
  canOpenLocalPaths: boolean
  /**
   * False once the artifact was deleted. It guards each entry but "Show in Library", so a new
   * entry that needs the artifact must check it too.
   */
  isThere: boolean
  projectId: string | null
  projects: readonly Project[]
}): MenuGroups<ArtifactPaneAction> {
  // A failed condition leaves `false` in the list, which keeps the entries in their written order.
  // The filter at the end removes these values, and the menu is a single group.
  const entries: (MenuEntry<ArtifactPaneAction> | false)[] = [
    isThere &&
      canOpenLocalPaths && {
        label: 'Reveal folder',
        icon: 'i-lucide-folder-open',
        action: { type: 'revealFolder' },
      },
    isThere && { label: 'Data', icon: 'i-lucide-database', action: { type: 'data' } },
    {
      label: 'Show in Library',
      icon: 'i-lucide-library',
      action: { type: 'showInLibrary' },
      opensPane: true,
    },
    isThere &&
      canManage &&
      buildArtifactMoveMenu<ArtifactPaneAction>(projects, projectId, to => ({ type: 'move', projectId: to })),
    isThere &&
      canManage && {
        label: 'Delete',
        icon: 'i-lucide-trash-2',
        color: 'error',
        action: { type: 'delete' },
      },
  ]
  return [entries.filter(entry => entry !== false)]
}
