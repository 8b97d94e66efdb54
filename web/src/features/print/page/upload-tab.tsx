/*
 * Lets the doctor pick, crop, resize or remove the header and footer images. Both use the same
 * card, which checks a picked file, derives a height from it and sends the new side up through
 * onChange. The images and heights live in the page's settings; a card itself only remembers
 * whether its crop dialog is open.
 */
import { Crop, RefreshCw, Trash2, Upload } from 'lucide-react'
import { useRef, useState, type ChangeEvent } from 'react'
import { Button, Notice, toast } from '@/core/ui'
import { BandImage } from '../layout/a4-preview'
import { heightFromImage, readFileAsDataUrl, readImageSize, storableImage } from '../layout/image-utils'
import { PRINT_LAYOUT_LIMITS } from '../layout/limits'
import { emptySide, imageInEffect, type Band, type ImageSide, type SavedCrop } from '../layout/state'
import { LengthSlider, PanelBox } from './controls'
import { CropImageDialog } from './crop-image-dialog'
import type { Change, PrintSettings } from './use-print-settings'

/**
 * The accepted types only guide the browser's file picker, which a user can override, so
 * readPickedImage checks the content again.
 */
const { acceptedImageTypes, maxImageMegabytes, tips } = PRINT_LAYOUT_LIMITS

const LABELS = {
  header: { title: 'Header Image', empty: 'Click to upload header', height: 'Header Height' },
  footer: { title: 'Footer Image', empty: 'Click to upload footer', height: 'Footer Height' },
}

export function UploadHeaderFooterTab({ settings }: { settings: PrintSettings }) {
  return (
    <>
      <Notice title="A4 Page Configuration">
        Upload custom header & footer images. Applied to all prescriptions.
      </Notice>
      <PrintImageCard band="header" side={settings.state.header} onChange={settings.setHeader} />
      <PrintImageCard band="footer" side={settings.state.footer} onChange={settings.setFooter} />
      <PanelBox title="Tips for best results">
        <ul className="list-inside list-disc text-ink-soft">
          {tips.map((tip) => (
            <li key={tip}>{tip}</li>
          ))}
        </ul>
      </PanelBox>
    </>
  )
}

/** The file as a data URL; null, after a toast, if it can't serve as a letterhead. */
async function readPickedImage(file: File): Promise<string | null> {
  // Checked before reading, so that a huge file is never turned into a data URL in memory. The
  // limit itself passes: at 5 MB, a file of 5,242,880 bytes is accepted and one byte more is
  // refused.
  if (file.size > maxImageMegabytes * 1024 * 1024) {
    toast.error(`Image must be under ${maxImageMegabytes}MB`)
    return null
  }
  try {
    const dataUrl = await readFileAsDataUrl(file)
    // The throw only leads to the catch below, so an unsupported type ends in the same toast as a
    // file that can't be read or decoded.
    if (!storableImage(dataUrl)) throw new Error(`Unsupported image type: ${file.type}`)
    // The type comes from the file's name; only loading it shows that it is an image.
    await readImageSize(dataUrl)
    return dataUrl
  } catch {
    toast.error('Could not read image file')
    return null
  }
}

interface PrintImageCardProps {
  band: Band
  side: ImageSide
  onChange: (change: Change<ImageSide>) => void
}

function PrintImageCard({ band, side, onChange }: PrintImageCardProps) {
  const fileInput = useRef<HTMLInputElement>(null)
  const [isCropping, setIsCropping] = useState(false)
  const limits = PRINT_LAYOUT_LIMITS[band]
  const labels = LABELS[band]
  // Used for the card's picture and to choose between the buttons and the upload area. Cropping
  // starts from side.originalImage instead, so a second crop can recover what the first cut off.
  const image = imageInEffect(side)
  const chooseFile = () => fileInput.current?.click()

  async function takeFile({ target }: ChangeEvent<HTMLInputElement>) {
    // Must come before the reset below, which empties the input's file list. The File itself stays
    // readable afterwards.
    const file = target.files?.[0]
    // Lets the same file be picked again.
    target.value = ''
    const originalImage = file && (await readPickedImage(file))
    // Covers a picker that gave no file as well as a refused one, whose toast has already been
    // shown. The current image stays in both cases.
    if (!originalImage) return
    const heightCm = await heightFromImage(originalImage, limits, side.heightCm)
    // Built from an empty side rather than the current one, so that the crop of the previous image
    // is not carried over to the new one. Image and height arrive in one edit.
    onChange(() => ({ ...emptySide(heightCm), originalImage }))
  }

  async function takeCrop(croppedImage: string, savedCrop: SavedCrop) {
    setIsCropping(false)
    // Measures the cropped image, as its proportions can differ from those of the original.
    const heightCm = await heightFromImage(croppedImage, limits, side.heightCm)
    // Spreading the current side keeps originalImage for the next crop, and savedCrop is handed
    // back to the dialog when it opens again.
    onChange((current) => ({ ...current, croppedImage, savedCrop, heightCm }))
  }

  return (
    <PanelBox title={labels.title}>
      <input
        ref={fileInput}
        type="file"
        hidden
        aria-label={`${labels.title} file`}
        accept={acceptedImageTypes}
        onChange={(event) => void takeFile(event)}
      />
      {image ? (
        <>
          <div className="h-32 overflow-hidden rounded-md border">
            <BandImage band={band} source={image} />
          </div>
          <div className="flex gap-2">
            <Button variant="outline" size="sm" onClick={() => setIsCropping(true)}>
              <Crop />
              Crop
            </Button>
            <Button variant="outline" size="sm" onClick={chooseFile}>
              <RefreshCw />
              Change
            </Button>
            <Button
              variant="outline"
              size="sm"
              className="ml-auto text-danger"
              onClick={() => onChange(({ heightCm }) => emptySide(heightCm))}
            >
              <Trash2 />
              Remove
            </Button>
          </div>
        </>
      ) : (
        <button
          type="button"
          onClick={chooseFile}
          className="flex w-full flex-col items-center rounded-md border border-dashed border-line-strong py-4 transition-colors hover:bg-sunken"
        >
          <Upload aria-hidden className="mb-1.5 size-5 text-ink-soft" />
          <span className="font-medium">{labels.empty}</span>
          <span className="text-xs text-ink-soft">PNG, JPG, JPEG up to {maxImageMegabytes}MB</span>
        </button>
      )}
      <LengthSlider
        label={labels.height}
        limits={limits}
        value={side.heightCm}
        onChange={(heightCm) => onChange((current) => ({ ...current, heightCm }))}
      />
      {isCropping && side.originalImage && (
        <CropImageDialog
          source={side.originalImage}
          ratio={limits.cropRatio}
          savedCrop={side.savedCrop}
          onApply={(cropped, crop) => void takeCrop(cropped, crop)}
          onClose={() => setIsCropping(false)}
        />
      )}
    </PanelBox>
  )
}
