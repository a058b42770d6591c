import type { MenuGroups } from '@/model/app/menu-entry.ts'

export type TemplateAction =
  | 'apply'
  | 'edit'
  | 'rename'
  | 'editDetails'
  | 'duplicate'
  | 'toggleDefault'
  | 'delete'

/** Actions of a template. A built-in one can only be edited as a copy. */
export function buildTemplateActionGroups({
  isDefault,
  isBuiltin,
  canEdit,
}: {
  isDefault: boolean
  isBuiltin: boolean
  /** Whether layouts can be edited here. Phones show only one pane at a time. */
  canEdit: boolean
}): MenuGroups<TemplateAction> {
  const own: MenuGroups<TemplateAction>[number] = isBuiltin
    ? []
    : [
        { label: 'Rename…', icon: 'i-lucide-pencil', action: 'rename' },
        { label: 'Edit details…', icon: 'i-lucide-file-pen-line', action: 'editDetails' },
      ]
  return [
    [
      { label: 'Apply…', icon: 'i-lucide-bookmark-check', action: 'apply' },
      ...(canEdit
        ? [
            {
              label: isBuiltin ? 'Duplicate & edit' : 'Edit layout',
              icon: 'i-lucide-layout-grid',
              action: 'edit' as const,
            },
          ]
        : []),
    ],
    [
      ...own,
      { label: 'Duplicate', icon: 'i-lucide-copy', action: 'duplicate' },
      {
        label: isDefault ? 'Unset default' : 'Set as default',
        icon: isDefault ? 'i-lucide-star-off' : 'i-lucide-star',
        action: 'toggleDefault',
      },
    ],
    isBuiltin
      ? []
      : [{ label: 'Delete template…', icon: 'i-lucide-trash-2', color: 'error', action: 'delete' }],
  ]
}
