import type {
  ProjectLogoCandidate,
  ProjectLogoChoice,
  ProjectLogoTileBackground,
} from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { isLocalDesktopHost } from '@/store/app/open-local.ts'
import { pickFile } from '@/store/workspace/projects/project-folders.ts'

const IMAGES = { name: 'Images', extensions: ['svg', 'png', 'jpg', 'jpeg', 'webp', 'gif', 'ico'] }

export interface ProjectLogoCandidates {
  candidates: Ref<ProjectLogoCandidate[]>
  loading: Ref<boolean>
  busy: Ref<boolean>
  error: Ref<string | null>
  canChooseFile: boolean
  choose: (choice: ProjectLogoChoice) => Promise<void>
  setBackground: (tileBackground: ProjectLogoTileBackground) => Promise<void>
  rescan: () => Promise<void>
  chooseFile: () => Promise<void>
}

/** Images for a project's logo. A choice is shown once the backend has stored it. */
export function useProjectLogoCandidates(projectId: () => string): ProjectLogoCandidates {
  const candidates = shallowRef<ProjectLogoCandidate[]>([])
  const loading = ref(false)
  const busy = ref(false)
  const error = ref<string | null>(null)
  /** Increases when another project is shown, so that late answers are dropped. */
  let generation = 0
  let request = 0

  async function load(): Promise<void> {
    const [own, of] = [++request, generation]
    const isCurrent = () => own === request && of === generation
    loading.value = true
    try {
      const found = await invokeBackend('list_project_logo_candidates', { projectId: projectId() })
      if (isCurrent()) candidates.value = found
    } catch (failure) {
      if (isCurrent()) error.value = toErrorMessage(failure)
    } finally {
      if (isCurrent()) loading.value = false
    }
  }
  async function act(run: (id: string, isCurrent: () => boolean) => Promise<unknown>): Promise<void> {
    if (busy.value) return
    const of = generation
    const isCurrent = () => of === generation
    busy.value = true
    error.value = null
    try {
      await run(projectId(), isCurrent)
    } catch (failure) {
      if (isCurrent()) error.value = toErrorMessage(failure)
    } finally {
      if (isCurrent()) busy.value = false
    }
  }
  watch(
    projectId,
    () => {
      generation++
      candidates.value = []
      error.value = null
      busy.value = false
      void load()
    },
    { immediate: true },
  )
  onScopeDispose(() => generation++)

  const choose = (choice: ProjectLogoChoice) =>
    act(id => invokeBackend('set_project_logo_choice', { projectId: id, choice }))
  return {
    candidates,
    loading,
    busy,
    error,
    canChooseFile: isLocalDesktopHost(),
    choose,
    setBackground: tileBackground =>
      act(id => invokeBackend('set_project_tile_background', { projectId: id, tileBackground })),
    rescan: () =>
      act(async (id, isCurrent) => {
        await invokeBackend('redetect_project_logo', { projectId: id })
        if (isCurrent()) await load()
      }),
    chooseFile: () =>
      act(async (id, isCurrent) => {
        const path = await pickFile([IMAGES])
        if (path && isCurrent())
          await invokeBackend('set_project_logo_choice', { projectId: id, choice: { kind: 'file', path } })
      }),
  }
}
