import './styles.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { AppRoot } from './shell';

const place = document.getElementById('root');
if (!place) throw new Error('The page has no element "root" to render into.');
createRoot(place).render(
  <StrictMode>
    <AppRoot />
  </StrictMode>,
);
