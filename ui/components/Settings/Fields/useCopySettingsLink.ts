/*
 * Copies a link to a settings field and reports success or failure with the given titles.
 */
import { buildSettingsLink } from '@shared/app-links.ts'
import { copyText } from '@/platform/clipboard.ts'

export function useCopySettingsLink(): (field: string) => Promise<boolean> {
  return field =>
    copyText(buildSettingsLink(field), {
      successTitle: 'Link copied',
      failureTitle: 'Could not copy the link',
    })
}
