import { join } from 'node:path'
import { openApp } from './open-app.ts'
import { removeFolder } from './remove-folder.ts'

/**
 * Installs the application's window in a browser profile once for all tests. `openApp` starts with a copy of it, which saves more
 * than a second for each of some hundred starts.
 */
export default async function installWindow(): Promise<() => Promise<void>> {
  const { page, folder, quit } = await openApp()
  await page.getByRole('tab', { name: 'Scripts' }).waitFor().finally(quit)
  process.env.ORVO_TEST_BROWSER_PROFILE = join(folder, 'profile', 'browser')
  return () => removeFolder(folder)
}
