import type { Project, ProjectScript, ScriptGroup } from '../contract/workspace.ts'

/** Placeholder for a script's own label. */
const LABEL = '\0'

/** For each field, a text shared by all scripts or a list with the text of each. Null stands for a missing field. */
export type PackedScripts = Record<string, string | (string | null)[]> & { label: string[] }
export interface PackedProject extends Omit<Project, 'scriptGroups'> {
  scriptGroups: (Omit<ScriptGroup, 'scripts'> & { scripts: ProjectScript[] | PackedScripts })[]
}

function packField(texts: readonly (string | null)[], labels: readonly string[]): string | (string | null)[] {
  const first = texts[0]!
  if (first === null) return [...texts]
  if (!first.includes(LABEL) && texts.every(text => text === first)) return first
  const at = first.lastIndexOf(labels[0]!)
  const [before, after] = [first.slice(0, at), first.slice(at + labels[0]!.length)]
  const isSame = at >= 0 && !before.includes(LABEL) && !after.includes(LABEL)
  return isSame && texts.every((text, n) => text === before + labels[n]! + after)
    ? before + LABEL + after
    : [...texts]
}

function packScripts(scripts: ProjectScript[]): ProjectScript[] | PackedScripts {
  const fields = new Set<string>()
  for (const script of scripts) for (const field in script) fields.add(field)
  const labels = scripts.map(({ label }) => label)
  const packed: Record<string, string | (string | null)[]> = {}
  for (const field of fields as Set<keyof ProjectScript>) {
    const texts = scripts.map(script => script[field] ?? null)
    // Other values than texts can't be packed without loss.
    if (texts.some((text, n) => (text === null ? field in scripts[n]! : typeof text !== 'string')))
      return scripts
    packed[field] = field === 'label' ? labels : packField(texts, labels)
  }
  return labels.length ? (packed as PackedScripts) : scripts
}

function unpackScripts(packed: PackedScripts): ProjectScript[] {
  const fields = Object.entries(packed).map(([field, texts]) => {
    if (typeof texts !== 'string') return [field, (_: string, n: number) => texts[n]] as const
    const [before = '', after] = texts.split(LABEL)
    return [field, (label: string) => (after === undefined ? before : before + label + after)] as const
  })
  return packed.label.map((label, n) => {
    const script: Record<string, string> = {}
    for (const [field, textOf] of fields) {
      const text = textOf(label, n)
      if (typeof text === 'string') script[field] = text
    }
    return script as unknown as ProjectScript
  })
}

/**
 * Packs the scripts of projects for the page. Thousands of them differ only in their names, so this saves nine tenths of the
 * size.
 */
export function packProjects(projects: readonly Project[]): PackedProject[] {
  return projects.map(project => ({
    ...project,
    scriptGroups: project.scriptGroups.map(group => ({ ...group, scripts: packScripts(group.scripts) })),
  }))
}

/** Creates the scripts of a group only when they are first read. */
export function unpackProjects(projects: readonly PackedProject[]): Project[] {
  return projects.map(project => ({
    ...project,
    scriptGroups: project.scriptGroups.map(group => {
      const { scripts: given, ...rest } = group
      if (Array.isArray(given)) return { ...rest, scripts: given }
      let packed: PackedScripts | null = given
      let scripts: ProjectScript[] = []
      return {
        ...rest,
        get scripts() {
          if (packed) scripts = unpackScripts(packed)
          packed = null
          return scripts
        },
      }
    }),
  }))
}
