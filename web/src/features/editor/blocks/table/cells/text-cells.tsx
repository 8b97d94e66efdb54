/*
 * Holds two free-text cells: a textarea that passes its text straight on, and a phone input that
 * filters out characters and shows a hint under an invalid number.
 */
import { isValidPhoneNumber } from 'libphonenumber-js'
import { useState } from 'react'
import { AttributeTextarea, onOneLine, useAttributeText } from '../../../node-views/attribute-field'
import { fieldAttributes, type CellFieldProps } from './cell-field'

export function AutoGrowTextCell(props: CellFieldProps & { onBlur?: () => void }) {
  const { value, onChange, onBlur } = props
  return (
    <div className="scribe-cell-field">
      <AttributeTextarea {...fieldAttributes(props)} value={value} onValueChange={onChange} onBlur={onBlur} />
    </div>
  )
}

/** An invalid number is kept: the message only advises. */
export function PhoneCell(props: CellFieldProps) {
  const [text, setText] = useAttributeText(props.value)
  // A number present at mount is checked at once. In a blank cell the check waits for the first
  // blur, so the hint does not appear from the first digit on.
  const [touched, setTouched] = useState(text.trim() !== '')
  // India is the default country for numbers without a country code; one that starts with + and a
  // code is checked against its own country.
  const invalid = touched && text.trim() !== '' && !isValidPhoneNumber(text, 'IN')
  return (
    <>
      <div className="scribe-cell-field">
        <input
          {...fieldAttributes(props)}
          type="tel"
          autoComplete="off"
          aria-invalid={invalid}
          value={onOneLine(text)}
          onChange={({ target }) => {
            // Drops letters and other signs as they are typed: "(022) 12a-3" becomes "(022) 12-3".
            const number = target.value.replace(/[^\d+\s()-]/g, '')
            setText(number)
            props.onChange(number)
          }}
          onBlur={() => setTouched(true)}
        />
      </div>
      {invalid && (
        <div data-no-print className="scribe-cell-note text-danger">
          Enter a valid phone number
        </div>
      )}
    </>
  )
}
