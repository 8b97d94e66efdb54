export { AnchoredDropdown } from './anchored-dropdown'
export {
  BACK_HINTS,
  CHOOSE_HINTS,
  COMPLETE_HINTS,
  INSERT_MENU_HINTS,
  KeyHintBar,
  type KeyHint,
} from './key-hint-bar'
export {
  NO_RESULTS_TEXT,
  OptionListPopup,
  type OptionListItem,
  type OptionListPopupProps,
} from './option-list-popup'
export { findScrollContainer, visibleBoundsOf } from './scroll-geometry'
export { useOutsidePress, usePressOutsideList } from './use-outside-press'
