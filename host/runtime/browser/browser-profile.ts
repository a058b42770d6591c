import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { moveSync } from '@system/files.ts'
import { ISOLATED_ORIGIN } from '../app-identity.ts'

type Tree = { [name: string]: unknown }

const PREFERENCES: Tree = {
  // The browser should not offer to save passwords in our pages.
  credentials_enable_service: false,
  // Preconnecting ignores content security policies, so extensions without network access could send data in host names.
  net: { network_prediction_options: 2 },
  profile: {
    password_manager_enabled: false,
    // The browser only hides its title bar with this permission, which must be set before the window opens.
    content_settings: {
      exceptions: { window_placement: { [`${ISOLATED_ORIGIN}/,*`]: { setting: 1 } } },
    },
  },
}

const THEME = 'OrvoDark'
/** Background of the window before the page is shown, instead of GTK's light grey. */
const THEME_CSS = `@import url("resource:///org/gtk/libgtk/theme/Adwaita/gtk-contained-dark.css");
window, .background { background-color: #18181b; }
`
/** Hides the window buttons that the browser would draw over our page. */
const TOOLKIT_SETTINGS = `[Settings]
gtk-decoration-layout=:
`

const isTree = (value: unknown): value is Tree =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Merges values into an object; false if nothing changed. */
function mergeInto(tree: Tree, wanted: Tree): boolean {
  let changed = false
  for (const [name, value] of Object.entries(wanted)) {
    if (isTree(value)) {
      const inner = isTree(tree[name]) ? tree[name] : (tree[name] = {})
      if (mergeInto(inner, value)) changed = true
    } else if (tree[name] !== value) {
      tree[name] = value
      changed = true
    }
  }
  return changed
}

export const read = (file: string): string | null => (existsSync(file) ? readFileSync(file, 'utf8') : null)
/**
 * Writes a file if its content has changed, and tells if so. Otherwise it isn't touched, so that Orvo also starts when the disk is
 * full. The old file stays until the new one is complete.
 */
export function write(file: string, text: string): boolean {
  if (read(file) === text) return false
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  writeFileSync(`${file}.new`, text, { mode: 0o600 })
  moveSync(`${file}.new`, file)
  return true
}

function writePreferences(file: string): void {
  let preferences: Tree = {}
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (isTree(stored)) preferences = stored
  } catch {
    // The file doesn't exist yet, or it is invalid. The browser would discard an invalid one, too.
  }
  if (mergeInto(preferences, PREFERENCES)) write(file, JSON.stringify(preferences))
}

/**
 * Environment for a profile path with non-ASCII characters. The browser decodes paths with the locale's encoding, and could not
 * install our page if that isn't UTF-8 or the locale doesn't exist.
 */
function findLocale(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const isAscii = Buffer.byteLength(folder) === folder.length
  if (isAscii || spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout?.trim() === 'UTF-8') return {}
  // The language stays the same. Only the encoding changes.
  const language = env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG
  return { LC_ALL: 'C.UTF-8', LANGUAGE: language }
}

/**
 * Prepares the profile while no browser uses it, and returns the browser's environment. Desktop entries that the browser creates
 * stay out of the person's menu, but it still finds their fonts.
 */
export function prepareProfile(userDataDir: string, { dark }: { dark: boolean }): NodeJS.ProcessEnv {
  writePreferences(join(userDataDir, 'Default', 'Preferences'))
  const { env } = process
  if (process.platform !== 'linux') return env

  const data = join(userDataDir, 'xdg-data')
  mkdirSync(data, { recursive: true })
  const fonts = join(env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'fonts')
  if (existsSync(fonts) && !existsSync(join(data, 'fonts'))) symlinkSync(fonts, join(data, 'fonts'))
  const config = join(userDataDir, 'xdg-config')
  write(join(config, 'gtk-3.0', 'settings.ini'), TOOLKIT_SETTINGS)
  write(join(data, 'themes', THEME, 'gtk-3.0', 'gtk.css'), THEME_CSS)
  return {
    ...env,
    ...findLocale(userDataDir, env),
    XDG_DATA_HOME: data,
    XDG_CONFIG_DIRS: `${config}:${env.XDG_CONFIG_DIRS || '/etc/xdg'}`,
    ...(dark && { GTK_THEME: THEME }),
  }
}
