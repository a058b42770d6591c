import { getActivePlatformAdapter, hasBackend } from './backend-bridge.ts'

function pageClipboard(): Clipboard {
  if (!navigator.clipboard) throw new Error('Clipboard API is not available.')
  return navigator.clipboard
}

export async function writeClipboardText(text: string): Promise<void> {
  await (hasBackend()
    ? getActivePlatformAdapter().clipboard.writeText(text)
    : pageClipboard().writeText(text))
}
export async function readClipboardText(): Promise<string> {
  if (!hasBackend()) return pageClipboard().readText()
  return (await getActivePlatformAdapter().clipboard.readText()) ?? ''
}
