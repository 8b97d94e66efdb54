/*
 * Lets the user select part of an image and hands the cropped image back together with the
 * selection. The selection is kept in percent and first set when the image loads, from the saved
 * crop or a new one. Applying it converts it to displayed pixels, which `cropImage` expects. As
 * cropping takes time, its outcome is ignored once the dialog is unmounted. Closing is left to the
 * caller, also after `onApply`.
 */
import { useId, useRef, useState } from 'react'
import { centerCrop, convertToPixelCrop, makeAspectCrop, ReactCrop } from 'react-image-crop'
import 'react-image-crop/dist/ReactCrop.css'
import {
  Button,
  ButtonWrapper,
  Checkbox,
  Dialog,
  DialogContent,
  Notice,
  toast,
  useIsMounted,
} from '@/core/ui'
import { cropImage } from '../layout/image-utils'
import type { SavedCrop } from '../layout/state'

const CANNOT_CROP = 'Cannot crop this image. Use Change to re-upload.'

interface CropImageDialogProps {
  source: string
  /** The recommended aspect ratio. */
  ratio: number
  savedCrop: SavedCrop | null
  onApply: (croppedImage: string, crop: SavedCrop) => void
  onClose: () => void
}

/** The whole image, or its full width at the ratio, centred. */
function newSelection({ width, height }: HTMLImageElement, ratio: number | undefined): SavedCrop {
  if (!ratio) return { unit: '%', x: 0, y: 0, width: 100, height: 100 }
  // For an image of 1000 × 500 px and a ratio of 5, the full width gives a height of 200 px, so
  // the selection is 40% high and starts at 30%.
  return centerCrop(makeAspectCrop({ unit: '%', width: 100 }, ratio, width, height), width, height)
}

export function CropImageDialog({ source, ratio, savedCrop, onApply, onClose }: CropImageDialogProps) {
  const lockId = useId()
  // Set when the image has loaded. Its displayed and natural sizes are needed for cropping.
  const loadedImage = useRef<HTMLImageElement | null>(null)
  const [crop, setCrop] = useState<SavedCrop>()
  // Undefined means a free selection, which is how the dialog opens.
  const [aspect, setAspect] = useState<number>()
  const [hasFailed, setHasFailed] = useState(false)
  const [isCropping, setIsCropping] = useState(false)
  const isMounted = useIsMounted()

  function changeLock(locked: boolean) {
    // `aspect` still has its old value until the next render, so the new selection is made from
    // `next`.
    const next = locked ? ratio : undefined
    setAspect(next)
    // Locking and unlocking both replace the current selection. Before the image has loaded there
    // is nothing to measure, and `onLoad` makes the selection with the new ratio.
    if (loadedImage.current) setCrop(newSelection(loadedImage.current, next))
  }

  async function apply() {
    const image = loadedImage.current
    // A selection without width or height would give an empty canvas.
    if (!image || !crop?.width || !crop.height) return toast.error('Select a crop area first')
    setIsCropping(true)
    try {
      // The conversion uses the size on screen: half the width of an image shown 600 px wide is
      // 300 px. `cropImage` scales that up to the natural size.
      const cropped = await cropImage(image, convertToPixelCrop(crop, image.width, image.height))
      // Cancelled meanwhile. The doctor may have picked another image since.
      if (!isMounted()) return
      onApply(cropped, crop)
    } catch (error) {
      console.error('Crop error', error)
      if (!isMounted()) return
      // The browser refuses to read a canvas that holds an image loaded from another origin
      // without CORS. Trying again would not help, so the message asks for a new upload.
      const isTainted = error instanceof DOMException && error.name === 'SecurityError'
      toast.error(isTainted ? CANNOT_CROP : 'Could not crop image')
    }
    // Reached after success and failure alike, but not after an unmount, as both paths have
    // returned by then.
    setIsCropping(false)
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        title="Crop image"
        size="lg"
        // The default handles are hard to see on white paper. The padding is for those that overhang the image.
        className="pt-2.5 text-center [--rc-drag-handle-bg-colour:var(--color-primary)]"
        footer={
          <>
            <label htmlFor={lockId} className="mr-auto flex items-center gap-2">
              <Checkbox
                id={lockId}
                checked={aspect !== undefined}
                onCheckedChange={(checked) => changeLock(checked === true)}
              />
              <span className="max-sm:hidden">{`Lock to recommended ratio (${ratio.toFixed(2)}:1)`}</span>
              <span className="sm:hidden">Lock ratio</span>
            </label>
            <Button variant="outline" onClick={onClose}>
              Cancel
            </Button>
            <ButtonWrapper isLoading={isCropping} disabled={hasFailed} onClick={() => void apply()}>
              Apply crop
            </ButtonWrapper>
          </>
        }
      >
        {hasFailed ? (
          <Notice tone="danger" title={CANNOT_CROP} className="text-left" />
        ) : (
          <ReactCrop
            crop={crop}
            aspect={aspect}
            keepSelection
            onChange={(_pixels, percent) => setCrop(percent)}
            style={{ maxHeight: '70vh' }}
          >
            <img
              src={source}
              alt="To crop"
              crossOrigin="anonymous"
              onLoad={({ currentTarget }) => {
                loadedImage.current = currentTarget
                // A saved crop is in percent, so it fits whatever size the image is shown at now.
                setCrop(savedCrop ?? newSelection(currentTarget, aspect))
              }}
              onError={() => setHasFailed(true)}
            />
          </ReactCrop>
        )}
      </DialogContent>
    </Dialog>
  )
}
