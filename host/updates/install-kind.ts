import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

export interface InstallKind {
  /** Whether this installation can replace itself by a new version. */
  supported: boolean
  /** Whether the person has to download new versions. */
  manual: boolean
  /** Why the installation can't replace itself. */
  reason: string
}
export interface Installation {
  packaged: boolean
  platform: NodeJS.Platform
  flatpak: boolean
  appImage: boolean
  /** "deb", "rpm" or "AppImage"; absent if Orvo was only unpacked. */
  packageType?: string
  pkexec: boolean
}

export function detectInstallKind(installation: Installation): InstallKind {
  const { packaged, platform, flatpak, appImage, packageType = '', pkexec } = installation
  const refused = (reason: string, manual = false) => ({ supported: false, manual, reason })
  const supported = { supported: true, manual: false, reason: '' }
  if (!packaged) return refused('Development build: install a packaged release to update')
  if (flatpak) return refused('Updates are managed by Flatpak')
  if (platform === 'darwin') return refused('Unsigned build: download the new version', true)
  if (platform === 'win32') return supported
  if (platform === 'linux' && ['rpm', 'deb'].includes(packageType))
    return pkexec
      ? supported
      : refused('Package update requires pkexec privileges; update with your package manager')
  if (platform === 'linux' && (appImage || packageType === 'AppImage')) return supported
  return refused('Unpacked installation: install a packaged release to update')
}

export function readInstallation(resources: string): Installation {
  let packageType: string | undefined
  try {
    packageType = readFileSync(join(resources, 'package-type'), 'utf8').trim()
  } catch {
    // The file is missing, because only packages contain it.
  }
  return {
    packaged: packageType !== undefined || Boolean(process.env.APPIMAGE),
    platform: process.platform,
    flatpak: 'FLATPAK_ID' in process.env || existsSync('/.flatpak-info'),
    appImage: Boolean(process.env.APPIMAGE),
    packageType,
    pkexec: existsSync('/usr/bin/pkexec'),
  }
}
