import { getRelativePath, withoutTrailingSeparators } from './paths.ts'

/** The folder that a relative path names within a project; null if it is outside. */
export function resolveProjectCwd(projectPath: string, text: string): string | null {
  const path = text.trim()
  const segments = path.split(/[/\\]/).filter(segment => segment && segment !== '.')
  if (/^([/\\]|[a-z]:)/i.test(path) || segments.includes('..')) return null
  if (!segments.length) return projectPath
  const separator = projectPath.includes('\\') ? '\\' : '/'
  return [withoutTrailingSeparators(projectPath), ...segments].join(separator)
}
/** The path of a folder relative to the project; null if it is outside. */
export function toProjectRelativeCwd(projectPath: string, folder: string): string | null {
  if (projectPath === '/') return folder.startsWith('/') ? folder.slice(1) : null
  const relative = getRelativePath(folder, projectPath)
  return relative !== null && resolveProjectCwd(projectPath, relative) !== null ? relative : null
}
