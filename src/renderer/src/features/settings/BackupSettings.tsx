/*
 * Creates a backup file, and restores one in two steps: picking a file gives a preview of a staged
 * copy, which the user then applies or cancels. The preview is held twice, as state for drawing
 * and in useOwned for cleaning up. The two must change together: keep when a preview arrives,
 * release once it is applied or cancelled. Otherwise a staged copy is left behind or discarded at
 * the wrong time.
 */
import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { RestorePreview } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import { useAnswer } from '../../lib/useAnswer.ts'
import { formatBytes } from './formatBytes.ts'
import { Code, Warning } from './parts.tsx'
import { RestoreConfirm } from './RestoreConfirm.tsx'

const discard = (preview: RestorePreview): Promise<void> => kivo.backup.cancelRestore(preview.stagingId)

/** Everything in one file, and back. */
export function BackupSettings() {
  // A single value for the three operations, so that one locks the buttons for the others; which
  // value it is decides the button that looks busy.
  const [busy, setBusy] = useState<'creating' | 'checking' | 'applying' | null>(null)
  const [staged, setStaged] = useState<RestorePreview | null>(null)
  // Undefined as long as there is no answer; the line with the data folder is left out then.
  const folder = useAnswer(kivo.backup.dataPath, []).answer
  const owned = useOwned()

  const create = (): void => {
    setBusy('creating')
    kivo.backup
      .create()
      .then((backup) => {
        // No backup in the answer means that none was made, which is not reported as an error.
        if (!backup) return
        toast.success('Backup created', { description: `${backup.path} (${formatBytes(backup.sizeBytes)})` })
      })
      .catch(errorToast('Backup failed'))
      .finally(() => setBusy(null))
  }
  const pick = (): void => {
    setBusy('checking')
    // The order matters: keep takes charge of the staged copy first, and its false stops the
    // preview from being set on a view that has gone.
    kivo.backup
      .pickRestore()
      .then((preview) => preview && owned.keep(preview) && setStaged(preview))
      .catch(errorToast('Cannot restore this backup'))
      .finally(() => setBusy(null))
  }
  const apply = (preview: RestorePreview): void => {
    setBusy('applying')
    // After a success busy stays 'applying', so nothing else can be started before the restart.
    // After a failure it is cleared while staged stays, so the user can try again or cancel.
    kivo.backup.applyRestore(preview.stagingId).then(
      () => {
        // Without this, the view's cleanup would discard the staged copy that is being restored.
        owned.release()
        toast.success('Restoring backup', { description: 'kIVO is restarting…' })
      },
      (error: unknown) => {
        toast.error('Restore failed', { description: errorText(error) })
        setBusy(null)
      },
    )
  }
  const cancel = (preview: RestorePreview): void => {
    setStaged(null)
    // Released before discarding, so that leaving the view meanwhile does not discard the same
    // copy again.
    owned.release()
    discard(preview).catch(errorToast('Could not discard the staged backup'))
  }
  return (
    <>
      <section aria-label="Backup" className="mt-0.5">
        <h3 className="font-title">Backup</h3>
        <p className="mt-0.5 max-w-[720px] text-sm text-muted">
          Saves all kIVO data to one <Code>.tar.gz</Code> file: projects, tasks, chat history, settings, attachments and
          subscription accounts. Chat undo checkpoints and caches are not included.
        </p>
        <Warning className="mt-2">
          The backup contains credentials (subscription logins and encrypted keys). Store it somewhere safe.
        </Warning>
        <Button size="sm" className="mt-3" busy={busy === 'creating'} disabled={busy !== null} onClick={create}>
          {busy === 'creating' ? 'Creating backup…' : 'Create backup…'}
        </Button>
      </section>
      <section aria-label="Restore" className="mt-5 border-t border-line pt-[18px]">
        <h3 className="font-title">Restore</h3>
        <p className="mt-0.5 text-sm text-muted">
          Replaces the current kIVO data with a backup made on this or another computer.
        </p>
        {staged ? (
          <RestoreConfirm
            preview={staged}
            folder={folder}
            applying={busy === 'applying'}
            onApply={() => apply(staged)}
            onCancel={() => cancel(staged)}
          />
        ) : (
          <Button size="sm" className="mt-3" busy={busy === 'checking'} disabled={busy !== null} onClick={pick}>
            {busy === 'checking' ? 'Checking backup…' : 'Restore from backup…'}
          </Button>
        )}
      </section>
      {folder !== undefined && (
        <p className="mt-[18px] text-sm wrap-anywhere text-faint select-text">
          Data folder: <span className="machine">{folder}</span>
        </p>
      )}
    </>
  )
}

interface Owned {
  /** False when the view has gone meanwhile: then it is discarded at once. */
  readonly keep: (preview: RestorePreview) => boolean
  readonly release: () => void
}

/** A backup that was unpacked for a look takes room. It goes with the view unless it is restored. */
function useOwned(): Owned {
  const held = useRef<RestorePreview | null>(null)
  // A ref, because the file may be picked long after the render that created the callback, and
  // keep must see the present value.
  const gone = useRef(false)
  useEffect(() => {
    // React may run an effect again after its cleanup, as Strict Mode does in development; without
    // the reset, keep would then refuse each preview.
    gone.current = false
    return () => {
      gone.current = true
      // The view that could show an error is gone, so a failure is swallowed.
      if (held.current) discard(held.current).catch(() => undefined)
    }
  }, [])
  return {
    keep: (preview) => {
      if (gone.current) discard(preview).catch(() => undefined)
      else held.current = preview
      return !gone.current
    },
    release: () => {
      held.current = null
    },
  }
}
