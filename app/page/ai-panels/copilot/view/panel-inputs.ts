import { createContext } from 'react';

/** Gives cards in the chat access to the panel's file input and text field. */
export const PanelInputsContext = createContext({
  chooseImage: () => {},
  focusComposer: () => {},
});
