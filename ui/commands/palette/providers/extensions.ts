/*
 * Turns the enabled extensions into palette items: one for each command, and one for each pane and
 * place where it can open. Both kinds start from the same list, which is empty on a remote-control
 * client, so neither is offered there. The two pane lists share one builder and differ only in the
 * callback that receives the chosen pane. Running a command loads its module on selection, so
 * building the list doesn't wait for it.
 */
import type { InstalledExtension } from '@shared/extensions/installed.ts'
import { createExtensionBinding } from '@shared/workspace/pane-binding-factories.ts'
import { extensionIcon } from '@/model/extensions/extension-icons.ts'
import { listEnabledExtensions } from '@/model/extensions/find-extension.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { attempt } from '@/store/app/attempt.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { getPaletteProjectId } from '../../active-project.ts'
import type { PaneTargetPaletteContext } from './panes.ts'

/**
 * Without `projectId`, the pane is opened globally. The key is then left out altogether, not set
 * to `undefined`.
 */
interface PaneReference {
  extensionId: string
  paneId: string
  projectId?: string
}

const enabled = ({ state }: Velmora): InstalledExtension[] =>
  isRemoteControlClient() ? [] : listEnabledExtensions(state)

export function buildExtensionCommandItems({ store }: PaletteSource): CommandPaletteItem[] {
  return enabled(store).flatMap(({ commands, installationId, name }) =>
    commands.map(({ icon, id, title }) => ({
      id: `extension-command:${installationId}:${id}`,
      kind: 'system',
      label: `${name}: ${title}`,
      suffix: name,
      icon: extensionIcon(icon),
      search: { fields: { context: `extension command ${id}`, group: name } },
      async onSelect() {
        const { canRunExtensionCommand, runExtensionCommand } =
          await import('@/store/extensions/run-extension-command.ts')
        // Checked on selection, because the extension's state may have changed since the list was
        // built. In that case, selecting the item does nothing.
        if (!canRunExtensionCommand(store.state, installationId)) return
        // Read after the import, so the command gets the project that is active now, not the one
        // from when the list was built.
        const projectId = getPaletteProjectId(store)
        await runExtensionCommand(store, { installationId, commandId: id, title, projectId })
      },
    })),
  )
}

/** Lists the panes that extensions offer. If an extension may access projects, each pane is also listed for each project. */
function buildPaneItems(store: Velmora, open: (pane: PaneReference) => unknown): CommandPaletteItem[] {
  const projects = orderedProjects(store)
  // `null` stands for the global item and comes first. With two projects, a pane of an extension
  // that may access them gives three items, whose ids end in `global` and the two project ids;
  // otherwise it gives one.
  return enabled(store).flatMap(({ extensionId, name, panes, projectsGranted }) =>
    panes.flatMap(({ icon, id, title }) =>
      [null, ...(projectsGranted ? projects : [])].map((project): CommandPaletteItem => ({
        id: `extension:${extensionId}:${id}:${project?.id ?? 'global'}`,
        kind: 'system',
        label: title,
        suffix: project?.name ?? name,
        icon: extensionIcon(icon),
        paneOpen: true,
        search: {
          projectId: project?.id ?? null,
          fields: { description: name, context: `extension pane ${project?.name ?? 'global'}` },
        },
        onSelect: () => open({ extensionId, paneId: id, ...(project && { projectId: project.id }) }),
      })),
    ),
  )
}
export function buildExtensionPaneItems({ store }: PaletteSource): CommandPaletteItem[] {
  return buildPaneItems(store, async pane => {
    const { openExtensionPane } = await import('@/store/extensions/extension-panes.ts')
    await attempt(store.state, openExtensionPane(pane, store.state, store))
  })
}
/** Lists the panes that extensions offer, and opens them in the given pane. */
export function buildPaneExtensionItems({ store, target }: PaneTargetPaletteContext): CommandPaletteItem[] {
  return buildPaneItems(store, pane => store.addBindingToPaneTarget(target, createExtensionBinding(pane)))
}
