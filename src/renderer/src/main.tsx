import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './app/App.tsx'
import { Look } from './app/Look.tsx'
import { markSoftwareDrawing } from './app/softwareDrawing.ts'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no root element')

createRoot(root).render(
  <StrictMode>
    <Look>
      <App />
    </Look>
  </StrictMode>,
)

// Long before the first dialog, but not before the first picture.
requestIdleCallback(markSoftwareDrawing, { timeout: 1000 })
