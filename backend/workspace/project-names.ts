import { sep } from 'node:path'

/**
 * Returns a name for each project: that of its folder. Projects with the same name also get the names of their parent folders, as
 * many as are needed to tell them apart: "acme/web" and "zoo/web".
 */
export function nameProjects(paths: Iterable<string>, parts = 1): Map<string, string> {
  const alike = new Map<string, string[]>()
  for (const path of new Set(paths)) {
    const name = path.split(sep).slice(-parts).join('/') || path
    alike.set(name, [...(alike.get(name) ?? []), path])
  }
  return new Map(
    [...alike].flatMap(([name, same]): [string, string][] =>
      same.length === 1 ? [[same[0]!, name]] : [...nameProjects(same, parts + 1)],
    ),
  )
}
