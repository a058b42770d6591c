import { automationNodeTypeIcons } from '@shared/automations/node-catalog.ts'
import { toRaw } from 'vue'
import { nodeIconName } from '@/model/automations/automation-menu.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { CommandPaletteItem, PaletteSearchInfo, PaletteSource } from '../palette-item.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'

interface AutomationItem extends Omit<CommandPaletteItem, 'id' | 'kind'> {
  /** The last part of the item's id. */
  key: string
}
function buildAutomationPaletteItem({ key, ...shown }: AutomationItem): CommandPaletteItem {
  const search = { fields: { context: `automation ${shown.label}` } }
  return { search, ...shown, id: `automation:${key}`, kind: 'automation' }
}

export function buildAutomationItems({ store, kbds }: PaletteSource): CommandPaletteItem[] {
  const { findProjectForNewAutomation, isProjectFolderMissing, state } = store
  const projects = new Map(orderedProjects(store).map(project => [project.id, project]))
  const active = findProjectForNewAutomation()
  // `toRaw` avoids that all graphs are tracked. It isn't needed, because a changed automation is a new object.
  const automations = toRaw(state.data.automations).filter(
    ({ projectId }) => !isProjectFolderMissing(projectId),
  )
  const belonging = (projectId: string, context: string, searched?: PaletteSearchInfo['fields']) => {
    const name = projects.get(projectId)?.name
    return {
      suffix: name ?? 'Automation',
      search: { projectId, fields: { context, project: name, ...searched } },
    }
  }

  const panel = buildAutomationPaletteItem({
    key: 'open-panel',
    label: 'Open Automations panel',
    description: 'Switch the project explorer to automations',
    icon: 'i-lucide-workflow',
    kbds: kbds('focusExplorerAutomationsTree'),
    onSelect: () => dispatchShortcutAction('focusExplorerAutomationsTree'),
  })
  const fresh = buildAutomationPaletteItem({
    key: 'new',
    label: 'New automation',
    description: 'Create a project automation flow',
    search: { projectId: active?.id, fields: { context: 'automation New automation' } },
    icon: 'i-lucide-plus',
    kbds: kbds('newAutomation'),
    onSelect: () => store.createAutomationForActiveProject(),
  })
  // Items that open an automation come before those that run it. Typing a name and Enter therefore doesn't start anything.
  const opened = automations.map(({ id, name, projectId }) =>
    buildAutomationPaletteItem({
      ...belonging(projectId, 'automation open'),
      key: `open:${id}`,
      label: name,
      description: 'Open this automation',
      icon: 'i-lucide-workflow',
      onSelect: () => store.openAutomationPaneInDedicatedTab(id),
    }),
  )
  const triggers = automations.flatMap(({ enabled, graph, id, name, projectId }) =>
    graph.nodes
      .filter(({ type }) => enabled && type === 'manualTrigger')
      .map(node =>
        buildAutomationPaletteItem({
          // The trigger is also found by the automation's name. It then comes before "Duplicate".
          ...belonging(projectId, 'automation manual trigger', { label: `${node.data.label} ${name}` }),
          key: `trigger:${id}:${node.id}`,
          label: node.data.label || name,
          description: `Run ${name}`,
          icon: nodeIconName(node.data.icon, automationNodeTypeIcons.manualTrigger),
          // The run is only visible in the automation's pane, so a toast leads there.
          async onSelect() {
            if (!(await store.fireAutomationTrigger(id, node.id))) return
            const open = () => store.openAutomationPaneInDedicatedTab(id)
            useToastQueue().add({
              title: `Running ${name}`,
              icon: 'lucide:workflow',
              actions: [
                { label: 'Show run', color: 'neutral', variant: 'outline', onClick: () => void open() },
              ],
            })
          },
        }),
      ),
  )
  const copies = automations.map(({ id, name, projectId }) =>
    buildAutomationPaletteItem({
      // The displayed description contains "disabled". It would be found by "disable", which means something else, so another
      // text is searched.
      ...belonging(projectId, `automation duplicate copy ${name}`, { description: 'clone' }),
      key: `duplicate:${id}`,
      label: `Duplicate ${name}`,
      description: 'Copy this automation as a disabled clone',
      icon: 'i-lucide-copy',
      onSelect: () => store.duplicateAutomation(id),
    }),
  )
  return [
    panel,
    ...(active && !isProjectFolderMissing(active.id) ? [fresh] : []),
    ...opened,
    ...triggers,
    ...copies,
  ]
}
