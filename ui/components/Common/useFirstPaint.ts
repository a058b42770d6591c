import { onMounted, ref, type Ref } from 'vue'

/** True once the component was painted: what takes long to draw then comes after what is looked for first. */
export function useFirstPaint(): Readonly<Ref<boolean>> {
  const isPainted = ref(false)
  onMounted(() => requestAnimationFrame(() => setTimeout(() => (isPainted.value = true))))
  return isPainted
}
