import { isDeepStrictEqual } from 'node:util'
import type {
  AppData,
  AppDataChange,
  AppDataList,
  Project,
  ProjectScript,
  SavedDashboard,
} from '@shared/contract/workspace.ts'
import { currentNodeType, normalizeAutomation } from '@shared/automations/normalize.ts'
import type { Automation } from '@shared/automations/records.ts'
import type { Database } from '../storage/database.ts'
import type { Documents } from '../storage/documents.ts'
import type { Migration } from '../storage/migration.ts'
import { nameProjects } from './project-names.ts'

/** For each list, the kind under which its records are stored. */
const KINDS = {
  projects: 'project',
  dashboards: 'dashboard',
  automations: 'automation',
  libraryItems: 'library-item',
  templates: 'template',
} as const satisfies Record<AppDataList, string>
const LISTS = Object.keys(KINDS) as AppDataList[]

type Values = Omit<AppData, AppDataList>
const NO_VALUES: Values = { defaultTemplateId: null, projectTemplateDefaults: {} }

/** Divides lists into records. Earlier versions stored each list as a single document. */
export const appDataTables: Migration[] = [
  {
    name: 'app-data-records',
    sql: LISTS.slice(1)
      .map(
        list => `
          INSERT OR IGNORE INTO doc (kind, id, body)
          SELECT '${KINDS[list]}', one.value ->> '$.id', json_set(one.value, '$.order', one.key + 1)
          FROM doc, json_each(CASE WHEN json_valid(doc.body) THEN doc.body ELSE '[]' END) one
          WHERE doc.kind = 'app-data' AND doc.id = '${list}'
            AND one.type = 'object' AND json_type(one.value, '$.id') = 'text';
          DELETE FROM doc WHERE kind = 'app-data' AND id = '${list}' AND json_valid(body);`,
      )
      .join(''),
  },
]

interface Listed {
  id: string
}
interface StoredRecord extends Listed {
  /** Position in the list. Records are sorted by it. */
  order: number
}

/**
 * Returns a function that remembers its result for each object. A record that hasn't changed then gives the same object again, so
 * that changes can be found by comparing objects.
 */
function remember<From extends object, To>(make: (from: From) => To): (from: From) => To {
  const made = new WeakMap<From, { to: To }>()
  return from => {
    let known = made.get(from)
    if (!known) made.set(from, (known = { to: make(from) }))
    return known.to
  }
}
const withoutOrder = remember(({ order: _order, ...record }: StoredRecord): Listed => Object.freeze(record))
const inOrder = remember((stored: readonly StoredRecord[]) =>
  stored.toSorted((one, other) => one.order - other.order),
)
const toRecords = remember((stored: readonly StoredRecord[]) =>
  Object.freeze(inOrder(stored).map(withoutOrder)),
)

const listStored = (documents: Documents, list: AppDataList) =>
  inOrder(documents.list<StoredRecord>(KINDS[list]))

/** Returns a part of the app's data as it is stored. Its objects are shared and can't be changed. */
export function readPart<K extends keyof AppData>(documents: Documents, part: K): AppData[K] {
  if (part in NO_VALUES) {
    const stored = documents.get<AppData[K]>('app-data', part)
    return stored ?? (NO_VALUES as AppData)[part]
  }
  return toRecords(documents.list<StoredRecord>(KINDS[part as AppDataList])) as unknown as AppData[K]
}
/** Stores a part of the app's data. Of a list, only those records are written that have changed. */
export function putPart<K extends keyof AppData>(documents: Documents, part: K, value: AppData[K]): void {
  if (part in NO_VALUES) return documents.put('app-data', part, value)
  const kind = KINDS[part as AppDataList]
  const before = new Map(documents.list<StoredRecord>(kind).map(stored => [stored.id, stored]))
  let last = 0
  for (const record of value as readonly Listed[]) {
    const known = before.get(record.id)
    before.delete(record.id)
    const order = known && known.order > last ? known.order : last + 1
    const isKept = known?.order === order && isSame(withoutOrder(known), record)
    if (!isKept) documents.put(kind, record.id, { ...record, order })
    last = order
  }
  for (const id of before.keys()) documents.delete(kind, id)
}
const isSame = (one: unknown, other: unknown) => one === other || isDeepStrictEqual(one, other)

export function listProjects(documents: Documents): Project[] {
  return withNames(readPart(documents, 'projects'))
}
export function findProject(documents: Documents, id: string): Project {
  const project = listProjects(documents).find(known => known.id === id)
  if (!project) throw new Error('This project is no longer known.')
  return project
}
export function putProject(documents: Documents, project: Project): void {
  const known = documents.get<StoredRecord>(KINDS.projects, project.id)
  const order = known?.order ?? (listStored(documents, 'projects').at(-1)?.order ?? 0) + 1
  documents.put(KINDS.projects, project.id, { ...project, order })
}

/** Returns a function that makes the form of a record which pages get. The result is remembered for each record and project. */
function showIn<T extends object>(make: (record: T, place: string | null) => T) {
  const shown = remember((_record: T) => new Map<string | null, T>())
  return (record: T, place: string | null): T => {
    const known = shown(record)
    let made = known.get(place)
    if (!made) known.set(place, (made = make(record, place)))
    return made
  }
}
const showProject = showIn((project: Project, name) => {
  // The person's own scripts are in no file, so they are listed as the project's.
  const showScript = (script: ProjectScript) =>
    script.sourceType === 'custom' ? { ...script, sourceName: name! } : script
  const scriptGroups = project.scriptGroups.map(group => ({
    ...group,
    scripts: group.scripts.map(showScript),
  }))
  return Object.freeze({ ...project, name: name!, scriptGroups })
})
/**
 * Derives the names from the projects' folders, because a name also depends on the other projects. The stored names aren't used.
 */
const withNames = remember((projects: Project[]) => {
  const names = nameProjects(projects.map(({ path }) => path))
  return Object.freeze(projects.map(project => showProject(project, names.get(project.path)!))) as Project[]
})
/**
 * Returns an automation in the form that pages get. If its project was removed, it is shown in the first one, and is turned off
 * until the person turns it on there or the project is back. Kinds of nodes that only newer versions know are listed.
 */
const showAutomation = showIn((automation: Automation, otherProject) => {
  const { enabled, graph, projectId } = automation
  const types = [...(graph.unavailableNodeTypes ?? []), ...graph.nodes.map(({ type }) => type)]
  const unavailable = new Set(types.filter(type => !currentNodeType(type)))
  return {
    ...automation,
    projectId: otherProject ?? projectId,
    enabled: enabled && otherProject === null,
    graph: { ...graph, unavailableNodeTypes: unavailable.size ? [...unavailable] : undefined },
  }
})
/**
 * Adds missing fields to an automation, and removes nodes that this version doesn't know. Only for pages: runs use the stored
 * automation, because they have to notice such nodes.
 */
export const automationForPage = remember((automation: Automation) => normalizeAutomation(automation))
const showDashboard = showIn((dashboard: SavedDashboard, attachedProjectId) => ({
  ...dashboard,
  attachedProjectId,
}))

/** Returns the data that most of the page uses. Wherever it names a project that was removed, that is replaced. */
export function readAppData(documents: Documents): AppData {
  const projects = listProjects(documents)
  const ids = new Set(projects.map(({ id }) => id))
  const knownOrNull = (id: string | null) => (id !== null && ids.has(id) ? id : null)
  return {
    projects,
    dashboards: readPart(documents, 'dashboards').map(dashboard =>
      showDashboard(dashboard, knownOrNull(dashboard.attachedProjectId)),
    ),
    automations: readPart(documents, 'automations').map(automation =>
      showAutomation(
        automation,
        ids.has(automation.projectId) ? null : (projects[0]?.id ?? automation.projectId),
      ),
    ),
    libraryItems: readPart(documents, 'libraryItems'),
    templates: readPart(documents, 'templates'),
    defaultTemplateId: readPart(documents, 'defaultTemplateId'),
    projectTemplateDefaults: Object.fromEntries(
      Object.entries(readPart(documents, 'projectTemplateDefaults')).filter(([id]) => ids.has(id)),
    ),
  }
}

/** Makes changes to the app's data, either all of them or none. Returns what has changed. */
export function changeAppData(database: Database, edit: () => void): AppDataChange {
  return database.transaction(() => {
    const before = readAppData(database.documents)
    edit()
    const after = readAppData(database.documents)
    const order: AppDataChange['order'] = {}
    const findChanged = (list: AppDataList) => {
      const [old, now] = [before[list] as Listed[], after[list] as Listed[]]
      const isInOrder = old.length === now.length && old.every(({ id }, index) => now[index]!.id === id)
      if (!isInOrder) order[list] = now.map(({ id }) => id)
      const known = new Set(old)
      return now.filter(record => !known.has(record))
    }
    const change = Object.fromEntries(LISTS.map(list => [list, findChanged(list)])) as Pick<
      AppData,
      AppDataList
    >
    const values = Object.keys(NO_VALUES) as (keyof Values)[]
    const changedValues = values.filter(value => !isSame(before[value], after[value]))
    return {
      ...change,
      automations: change.automations.map(automationForPage),
      ...Object.fromEntries(changedValues.map(value => [value, after[value]])),
      ...(Object.keys(order).length && { order }),
    }
  })
}
