import { automationNodeTypeIcons } from '@shared/automations/node-catalog.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'
import { listPaletteProjects } from './projects.ts'

/** New automations, those there are, and what can be started of them by hand. */
export function buildAutomationItems({ store }: PaletteSource): CommandPaletteItem[] {
  const projects = listPaletteProjects(store)
  const fresh = projects.map(({ id, name }): CommandPaletteItem => ({
    id: `automation:new:${id}`,
    kind: 'automation',
    label: 'New automation',
    description: `Create an automation in ${name}`,
    suffix: name,
    icon: 'i-lucide-workflow',
    search: { projectId: id, fields: { context: `workflow trigger schedule cron ${name}` } },
    onSelect: () => store.createAutomation(id),
  }))
  const known = store.state.data.automations.flatMap((automation): CommandPaletteItem[] => {
    const { enabled, graph, id, name, projectId } = automation
    const suffix = store.getProjectById(projectId)?.name
    const triggers = graph.nodes.filter(({ type }) => type === 'manualTrigger')
    return [
      {
        id: `automation:open:${id}`,
        kind: 'automation',
        label: `Open automation ${name}`,
        suffix,
        icon: 'i-lucide-workflow',
        paneOpen: true,
        search: { projectId },
        onSelect: () => store.openAutomationPaneInDedicatedTab(id),
      },
      ...triggers.map((trigger): CommandPaletteItem => ({
        id: `automation:run:${id}:${trigger.id}`,
        kind: 'automation',
        label: triggers.length > 1 ? `Run ${name}: ${trigger.data.label}` : `Run ${name}`,
        suffix,
        icon: `i-lucide-${automationNodeTypeIcons.manualTrigger}`,
        disabled: !enabled,
        search: { projectId, fields: { context: `start fire automation ${name}` } },
        onSelect: () => store.fireAutomationTrigger(id, trigger.id),
      })),
    ]
  })
  return [...fresh, ...known]
}
