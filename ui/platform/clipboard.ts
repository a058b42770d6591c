import { toErrorMessage } from '@shared/errors.ts'
import { getActivePlatformAdapter, hasBackend, useToastQueue } from './backend-bridge.ts'

function pageClipboard(): Clipboard {
  if (!navigator.clipboard) throw new Error('Clipboard API is not available.')
  return navigator.clipboard
}

/** The text to copy. A function is called to create it, if that takes some time. */
export type CopiedText = string | (() => Promise<string>)

async function writeClipboardText(text: string): Promise<void> {
  await (hasBackend()
    ? getActivePlatformAdapter().clipboard.writeText(text)
    : pageClipboard().writeText(text))
}

/** Copies a text. A toast appears if that fails. If `successTitle` is given, one also appears on success. */
export async function copyText(
  text: CopiedText,
  { failureTitle = 'Could not copy', successTitle = '' } = {},
): Promise<boolean> {
  try {
    await writeClipboardText(typeof text === 'string' ? text : await text())
  } catch (error) {
    useToastQueue().add({
      title: failureTitle,
      description: toErrorMessage(error),
      color: 'error',
      icon: 'i-lucide-clipboard-x',
    })
    return false
  }
  if (successTitle) useToastQueue().add({ title: successTitle, icon: 'i-lucide-clipboard-check' })
  return true
}
/**
 * Returns the selected text as Ctrl+C copies it. The page contains only a part of a long diff or thread, and these views put the
 * whole text into the `copy` event.
 */
export function readSelectedText(): string {
  const selection = getSelection()
  if (!selection?.anchorNode || selection.isCollapsed) return ''
  const clipboardData = new DataTransfer()
  const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
  const isAnswered = !selection.anchorNode.dispatchEvent(event)
  return isAnswered ? clipboardData.getData('text/plain') : selection.toString()
}
export async function readClipboardText(): Promise<string> {
  if (!hasBackend()) return pageClipboard().readText()
  return (await getActivePlatformAdapter().clipboard.readText()) ?? ''
}
