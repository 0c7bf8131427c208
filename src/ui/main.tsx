import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { FirstPage } from './FirstPage.tsx';
import './base.css';

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <FirstPage />
  </StrictMode>,
);
