/*
 * Keeps a logo record for each project and answers the page's requests to list, choose, color and
 * detect logos. A record joins the view that lists return with the picture itself, which is handed
 * out only on request. Changes pass through one function that merges them into the record and then
 * emits an event. Automatic detection runs in the background after a list request, once per
 * project and backend start, and it stores a result only while the choice is still `auto`.
 */
import { basename, isAbsolute } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ProjectLogoChoice, ProjectLogoView } from '@shared/contract/workspace.ts'
import type { Backend, Handlers } from '../service.ts'
import { findProject, listProjects } from './app-data.ts'
import { detectLogo, findLogoFiles, type LogoImage, readLogoImage, toLogoImage } from './logo-files.ts'

const KIND = 'project-logo'

interface StoredLogo extends ProjectLogoView {
  image: LogoImage | null
}
/**
 * Stands in for a missing record, so a project without one counts as `auto` and gets detected.
 * Reading it stores nothing.
 */
const chosenNothing = (projectId: string): StoredLogo => ({
  projectId,
  choice: { kind: 'auto' },
  current: null,
  image: null,
})

export interface ProjectLogos {
  handlers: Handlers
  detect: (projectId: string) => Promise<void>
}

export function createProjectLogos(
  backend: Backend,
  ownerPicture: (cwd: string) => Promise<Buffer | null>,
): ProjectLogos {
  const documents = () => backend.database.documents
  const read = (projectId: string) => documents().get<StoredLogo>(KIND, projectId) ?? chosenNothing(projectId)
  /** Projects whose logo was looked for since the backend was started. It may have changed before that. */
  const looked = new Set<string>()

  // Keys that are absent from `values` keep their stored value, while an explicit null clears one:
  // `{ tileBackground }` leaves choice and picture alone. The event is sent even if the values are
  // the same as before.
  function change(projectId: string, values: Partial<StoredLogo>): void {
    documents().put(KIND, projectId, { ...read(projectId), ...values })
    backend.emit('project-logo:changed', null)
  }
  // Picks the fields one by one, so the path that a found file also carries doesn't get into the
  // stored image.
  const ofProject = (path: string, { revision, mimeType, dataBase64 }: LogoImage) => ({
    current: { revision, source: { kind: 'repo' as const, path } },
    image: { revision, mimeType, dataBase64 },
  })

  async function detect(projectId: string): Promise<void> {
    // Noted before the first wait, so a list request during the search doesn't start another one.
    looked.add(projectId)
    const found = await detectLogo(findProject(documents(), projectId).path)
    // Read only after the search, to see a choice that was stored while it ran.
    const before = read(projectId)
    // The person may have chosen a logo or removed the project meanwhile, so the found logo isn't used.
    if (before.choice.kind !== 'auto' || !listProjects(documents()).some(({ id }) => id === projectId)) return
    const now = found ? ofProject(found.path, found) : { current: null, image: null }
    // Comparing revision and source is enough to skip the write and the event for an unchanged
    // logo, or if there was none before and none is found now.
    if (!isDeepStrictEqual(now.current, before.current)) change(projectId, now)
  }
  async function detectInTurn(projectIds: string[]): Promise<void> {
    const fresh = projectIds.filter(id => !looked.has(id))
    // All are marked before the first search, or a second list request would search the waiting
    // ones again.
    for (const id of fresh) looked.add(id)
    // A failed project stays marked, so listing doesn't try it again until the next start. An
    // explicit request to detect still does.
    for (const id of fresh) await detect(id).catch(() => {})
  }
  async function readOwnerPicture(projectId: string): Promise<LogoImage | null> {
    const bytes = await ownerPicture(findProject(documents(), projectId).path).catch(() => null)
    return bytes && toLogoImage(bytes)
  }
  // Returns only what the choice changes in the record. It throws if the picture can't be had.
  async function findImage(projectId: string, choice: ProjectLogoChoice): Promise<Partial<StoredLogo>> {
    switch (choice.kind) {
      case 'monogram':
        return { current: null, image: null }
      case 'candidate': {
        const files = await findLogoFiles(findProject(documents(), projectId).path)
        // Only a file that is found now counts, so a path that has disappeared or was never
        // offered is refused.
        const file = files.find(({ path }) => path === choice.path)
        if (!file) throw new Error(`${choice.path} is no picture of this project any more.`)
        return ofProject(file.path, file)
      }
      case 'file': {
        const image = isAbsolute(choice.path) ? await readLogoImage(choice.path) : null
        if (!image) throw new Error('Choose a picture of at most 1 MB.')
        const source = { kind: 'file' as const, name: basename(choice.path) }
        return { current: { revision: image.revision, source }, image }
      }
      case 'forgeAvatar': {
        const image = await readOwnerPicture(projectId)
        if (!image) throw new Error("The picture of the repository's owner can't be read now.")
        return { current: { revision: image.revision, source: { kind: 'forgeAvatar' } }, image }
      }
      // The former picture stays in the record until the detection that follows replaces it.
      case 'auto':
        return {}
    }
  }

  return {
    detect,
    handlers: {
      list_project_logos() {
        const logos = listProjects(documents()).map(({ id }) => read(id))
        void detectInTurn(logos.filter(({ choice }) => choice.kind === 'auto').map(logo => logo.projectId))
        return logos.map(({ image: _image, ...view }) => view)
      },
      read_project_logo: ({ projectId }) => read(projectId).image,
      async list_project_logo_candidates({ projectId }) {
        const [files, owner] = await Promise.all([
          findLogoFiles(findProject(documents(), projectId).path),
          readOwnerPicture(projectId),
        ])
        const own = files.map(({ path, mimeType, dataBase64 }) => ({
          path,
          source: { kind: 'repo' as const },
          mimeType,
          dataBase64,
        }))
        if (!owner) return own
        const { mimeType, dataBase64 } = owner
        return [...own, { path: '', source: { kind: 'forgeAvatar' }, mimeType, dataBase64 }]
      },
      async set_project_logo_choice({ projectId, choice }) {
        // The picture is found before anything is stored, so a failed choice leaves the record as
        // it was.
        change(projectId, { ...(await findImage(projectId, choice)), choice })
        // The choice has to be stored by now, because detection gives up unless it reads `auto`.
        if (choice.kind === 'auto') await detect(projectId)
        return null
      },
      set_project_tile_background({ projectId, tileBackground }) {
        change(projectId, { tileBackground })
        return null
      },
      async redetect_project_logo({ projectId }) {
        await detect(projectId)
        return null
      },
    },
  }
}
