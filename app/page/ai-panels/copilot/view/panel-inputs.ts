import { createContext } from 'react';

/** Lets a card in the chat reach the panel's file chooser and text field. */
export const PanelInputsContext = createContext({
  chooseImage: () => {},
  focusComposer: () => {},
});
