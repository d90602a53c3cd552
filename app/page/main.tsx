import './styles.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { initTelemetry } from './foundation/telemetry';
import { AppProviders, reportStrayErrors, reportWebVitals } from './shell';

void initTelemetry();
reportStrayErrors();

const place = document.getElementById('root');
if (!place) throw new Error('The page has no element "root" to render into.');
createRoot(place).render(
  <StrictMode>
    <AppProviders />
  </StrictMode>,
);

void reportWebVitals();
