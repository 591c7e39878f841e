/*
 * Turns what the contact engine throws into a CollCoreException with readable text. The pending
 * exception is thrown once more inside a function whose catch clauses find its type. This works
 * only while an exception is being handled: without one, the bare throw ends the program.
 */
#include "collision/primitives/krcontactfailure.h"

#include "collision/contact/fehler.h"
#include "collision/primitives/krcollcoreexception.h"

namespace cc {

namespace {

// Derived classes stand before their bases.
const wchar_t* GetTextOfCurrentException() {
  try {
    throw;
  } catch (const prof::NichtAlsHohlWerkzeugTeilMoeglichFehler&) {
    return L"Hollow tool could not be created.";
  } catch (const prof::HohlWerkzeugTeilFehler&) {
    return L"Invalid hollow tool part.";
  } catch (const prof::BewegungsFehler&) {
    return L"Invalid move.";
  } catch (const prof::DecreaseIntervalMayHelpFehler&) {
    return L"Interval might be too big.";
  } catch (const prof::TranslationsFehler&) {
    return L"Cannot translate tool.";
  } catch (const prof::DreiecksFehler&) {
    return L"Invalid triangle operation.";
  } catch (const prof::KantenFehler&) {
    return L"Invalid edge.";
  } catch (const prof::MathFehler&) {
    return L"Invalid arithmetic operation.";
  } catch (const prof::TippunktFehler&) {
    return L"Invalid tip point.";
  } catch (const prof::WerkzeugFehler&) {
    return L"Cannot complete operation with specified tool.";
  } catch (const prof::SimplexFehler&) {
    return L"Simplex error.";
  } catch (const prof::MotionFehler&) {
    return L"Motion error.";
  }
}

}  // namespace

void ThrowContactFailure() {
  // The text is fetched first, so an exception that no clause matches leaves from there, before a
  // CollCoreException is made.
  throw CollCoreException(7000, GetTextOfCurrentException());
}

}  // namespace cc
