import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './app/App.tsx'
import { Look } from './app/Look.tsx'
import { markSoftwareDrawing } from './app/softwareDrawing.ts'
import { useStore } from './store/useStore.ts'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no root element')

// Before the panels ask for theirs, some of which takes the core longer.
useStore
  .getState()
  .init()
  .catch((error: unknown) => console.error('The window could not load its data', error))

createRoot(root).render(
  <StrictMode>
    <Look>
      <App />
    </Look>
  </StrictMode>,
)

// Long before the first dialog, but not before the first picture.
requestIdleCallback(markSoftwareDrawing, { timeout: 1000 })
