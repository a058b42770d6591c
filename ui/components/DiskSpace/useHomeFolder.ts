import { type Ref, ref } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'

/** The person's folder, for shorter paths; empty until it is known. */
export function useHomeFolder(): Readonly<Ref<string>> {
  const home = ref('')
  getActivePlatformAdapter()
    .paths.homeDir()
    .then(
      path => (home.value = path),
      () => {},
    )
  return home
}
