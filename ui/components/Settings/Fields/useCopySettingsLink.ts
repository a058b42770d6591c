import { buildSettingsLink } from '@shared/app-links.ts'
import { useClipboardCopy } from '@/components/Common/useClipboardCopy.ts'

export function useCopySettingsLink(): (field: string) => Promise<boolean> {
  const { copy } = useClipboardCopy()
  return field =>
    copy(buildSettingsLink(field), {
      successTitle: 'Link copied',
      failureTitle: 'Could not copy the link',
    })
}
