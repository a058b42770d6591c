/*
 * Builds the palette items for workspace templates. Three general commands to save, apply and
 * manage come first, followed by an item to apply each available template and one to edit each
 * that isn't built in. The local helper `item` gives them a common kind and id prefix, and the
 * handlers leave the work to the store.
 */
import type { WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { isBuiltinWorkspaceTemplate, listAvailableWorkspaceTemplates } from '@/model/workspace/templates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'

export function buildTemplateItems({ store, kbds }: PaletteSource): CommandPaletteItem[] {
  const templates = listAvailableWorkspaceTemplates(store.state, isRemoteControlClient())
  // The id and kind come after the spread, so a caller can't override them by accident.
  const item = (
    id: string,
    {
      search,
      ...shown
    }: Pick<CommandPaletteItem, 'label' | 'icon' | 'onSelect'> & Partial<CommandPaletteItem>,
  ): CommandPaletteItem => ({ ...shown, id: `template:${id}`, kind: 'template', search })

  // The prefix keeps this id apart from that of the edit item for the same template:
  // "template:apply:x" and "template:edit:x". It also differs from the general "template:apply".
  const apply = ({ id, name, icon }: WorkspaceTemplate) =>
    item(`apply:${id}`, {
      label: `Apply template: ${name}`,
      description: 'Apply this template to a project',
      icon: icon || 'i-lucide-layout-grid',
      search: { fields: { label: name, description: '', context: `template apply ${name}` } },
      onSelect: () => store.promptApplyTemplate(id),
    })
  // Edits the template itself, so built-in ones are filtered out before this is called.
  const edit = ({ id, name }: WorkspaceTemplate) =>
    item(`edit:${id}`, {
      label: `Edit template: ${name}`,
      description: 'Open the layout in a workspace to edit it',
      icon: 'i-lucide-layout-grid',
      search: { fields: { label: `Edit template ${name}`, context: `template edit layout ${name}` } },
      onSelect: () => store.editTemplate(id),
    })
  // The general commands stay listed when they can't be used, but disabled: saving needs a tab
  // with a layout, and applying needs at least one template.
  return [
    item('save-current', {
      label: 'Save current as template…',
      description: 'Capture the current workspace as a reusable template',
      icon: 'i-lucide-bookmark-plus',
      kbds: kbds('saveWorkspaceAsTemplate'),
      disabled: !store.activeTab.value?.root,
      search: {
        fields: {
          label: 'Save current as template',
          description: '',
          context: 'template save workspace dashboard create',
        },
      },
      onSelect: () => store.promptSaveTemplate(),
    }),
    item('apply', {
      label: 'Apply template…',
      description: 'Apply a template to a project',
      icon: 'i-lucide-bookmark-check',
      kbds: kbds('applyWorkspaceTemplate'),
      disabled: !templates.length,
      search: {
        fields: { label: 'Apply template', description: '', context: 'template apply instantiate project' },
      },
      // Passes no template id, unlike the items for single templates, so the choice is still open.
      onSelect: () => store.promptApplyTemplate(),
    }),
    item('manage', {
      label: 'Manage templates…',
      description: 'Rename, delete, or set the default workspace template',
      icon: 'i-lucide-bookmark',
      search: {
        fields: {
          label: 'Manage templates',
          description: '',
          context: 'template manage rename delete default',
        },
      },
      onSelect: () => store.openManageTemplates(),
    }),
    ...templates.map(apply),
    ...templates.filter(template => !isBuiltinWorkspaceTemplate(template)).map(edit),
  ]
}
