import { join } from 'node:path'
import { openApp } from './open-app.ts'
import { removeFolder } from './remove-folder.ts'

/**
 * Lets the browser install the application's window once for all tests: `openApp` begins with a copy of that browser's
 * profile, which saves each of some hundred starts more than a second.
 */
export default async function installWindow(): Promise<() => Promise<void>> {
  const { page, folder, quit } = await openApp()
  await page.getByRole('tab', { name: 'Scripts' }).waitFor().finally(quit)
  process.env.ORVO_TEST_BROWSER_PROFILE = join(folder, 'profile', 'browser')
  return () => removeFolder(folder)
}
