import { getActivePlatformAdapter, hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export interface FilePlace {
  path: string
  line?: number | null
  column?: number | null
}

/** In the person's own editor. */
export async function openFileInEditor({ path, line = null, column = null }: FilePlace): Promise<void> {
  if (hasBackend()) await invokeBackend('open_in_editor', { request: { path, line, column } })
}
export async function openPathInFileManager(path: string): Promise<void> {
  if (hasBackend()) await invokeBackend('open_path', { path })
}
export async function openExternalUrl(url: string): Promise<void> {
  await getActivePlatformAdapter().opener.openExternalUrl(url)
}
