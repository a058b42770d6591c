import './platform/icons.ts'
import './app.css'
import ui from '@nuxt/ui/vue-plugin'
import { createApp } from 'vue'
import App from './app.vue'
import { createPageRouter } from './router.ts'

createApp(App).use(createPageRouter()).use(ui).mount('#app')
